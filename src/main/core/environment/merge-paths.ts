import { win32 } from 'node:path'

/**
 * Joins PATH values into one. Of repeated entries the first stays; Windows does not tell their case apart. There, relative
 * entries are mistakes, such as a reference to an unknown variable, and would lead into the project a program runs in.
 */
export function mergePaths(platform: NodeJS.Platform, ...paths: (string | undefined)[]): string {
  const windows = platform === 'win32'
  const separator = windows ? ';' : ':'
  const kept = new Map<string, string>()
  for (const piece of paths.flatMap((path) => path?.split(separator) ?? [])) {
    const entry = windows ? piece.replaceAll('"', '').trim() : piece
    const key = windows ? entry.toLowerCase() : entry
    if (windows ? !win32.isAbsolute(entry) : !entry) continue
    if (!kept.has(key)) kept.set(key, entry)
  }
  return [...kept.values()].join(separator)
}
