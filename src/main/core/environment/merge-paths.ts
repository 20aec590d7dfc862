/** Joins PATH values into one. Of repeated entries the first stays; Windows does not tell their case apart. */
export function mergePaths(platform: NodeJS.Platform, ...paths: (string | undefined)[]): string {
  const windows = platform === 'win32'
  const separator = windows ? ';' : ':'
  const kept = new Map<string, string>()
  for (const piece of paths.flatMap((path) => path?.split(separator) ?? [])) {
    const entry = windows ? piece.trim() : piece
    const key = windows ? entry.toLowerCase() : entry
    if (entry && !kept.has(key)) kept.set(key, entry)
  }
  return [...kept.values()].join(separator)
}
