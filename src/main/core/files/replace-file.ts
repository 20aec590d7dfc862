import { chmodSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { retryBriefly } from './retry-while-in-use'

/**
 * Writes a file atomically, unless it has that content already. A link in its place is replaced, not followed.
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
    retryBriefly(() => renameSync(next, path))
  } finally {
    rmSync(next, { force: true })
  }
}

/** Line endings do not count: in a CRLF checkout, rewriting a file with LF would make git list it as modified. */
const withPlainLines = (content: string | Buffer) => Buffer.from(content).toString('latin1').replaceAll('\r\n', '\n')
