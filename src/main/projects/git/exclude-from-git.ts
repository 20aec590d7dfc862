import { appendFile, mkdir, readFile } from 'node:fs/promises'
import { dirname } from 'node:path'
import { gitPathOf } from '@main/core/git/git-path'

/** Lets git ignore what matches a pattern, in this repository and all its worktrees, without a change to its files. */
export async function excludeFromGit(directory: string, pattern: string): Promise<void> {
  const path = await gitPathOf(directory, 'info/exclude')
  const text = await readFile(path, 'utf8').catch(() => '')
  if (text.split(/\r?\n/).includes(pattern)) return
  await mkdir(dirname(path), { recursive: true })
  await appendFile(path, `${text === '' || text.endsWith('\n') ? '' : '\n'}${pattern}\n`)
}
