import { chmodSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs'

/**
 * Gives a file its content, unless it has it already. Whoever reads the file, also after the program was killed, finds
 * the whole old content or the whole new one. A link in its place is replaced, not followed.
 */
export function replaceFile(path: string, content: string | Buffer): void {
  const next = `${path}.ivra-new`
  // A killed program may have left one.
  rmSync(next, { force: true })
  const existing = statSync(path, { throwIfNoEntry: false })
  if (existing?.isFile() && readFileSync(path).equals(Buffer.from(content))) return
  try {
    // "wx" also keeps a link that a cloned project has here from being followed.
    writeFileSync(next, content, { flag: 'wx' })
    if (existing) chmodSync(next, existing.mode)
    renameSync(next, path)
  } finally {
    rmSync(next, { force: true })
  }
}
