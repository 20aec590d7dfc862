import { stat, utimes } from 'node:fs/promises'
import { setTimeout } from 'node:timers/promises'
import { git } from '@main/core/git/git'
import { gitPathOf } from '@main/core/git/git-path'

/** Git LFS filters all files in one process, and is in most users' global configuration. */
const QUICK_FILTER = 'filter.lfs.'

/**
 * Lets git trust the files of a new checkout. Call it before anybody works there. Until a command writes the index in a later
 * second than the files, each `git status` compares their contents and runs their filters. For notebooks with nbstripout,
 * that can take minutes.
 */
export async function settleIndex(worktree: string): Promise<void> {
  const filters = ['config', '--name-only', '--get-regexp', String.raw`^filter\..+\.(clean|process)$`]
  const { stdout } = await git(worktree, filters, { allow: [0, 1] })
  if (stdout.split('\n').every((name) => name === '' || name.startsWith(QUICK_FILTER))) return

  const index = await gitPathOf(worktree, 'index')
  const writtenAt = (await stat(index)).mtimeMs
  const nextSecond = Math.floor(writtenAt / 1000) * 1000 + 1000
  // Only a file's owner may do this, which is another user on many mounted Windows disks. git is merely slower there.
  await utimes(index, nextSecond / 1000, nextSecond / 1000).catch(() => {})
  // The next command may write the index too, and must not do so in the same second.
  await setTimeout(nextSecond - writtenAt)
}
