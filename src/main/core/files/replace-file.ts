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
  if (existing?.isFile() && withPlainLines(readFileSync(path)) === withPlainLines(content)) return
  try {
    // "wx" also keeps a link that a cloned project has here from being followed.
    writeFileSync(next, content, { flag: 'wx' })
    if (existing) chmodSync(next, existing.mode)
    renameSync(next, path)
  } finally {
    rmSync(next, { force: true })
  }
}

/** Where git checks files out with Windows' line ends, it would call each one modified that has others. */
const withPlainLines = (content: string | Buffer) => Buffer.from(content).toString('latin1').replaceAll('\r\n', '\n')
