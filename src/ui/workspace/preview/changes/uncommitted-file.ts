import { type DiffStats, fileNames, isNewFile, type WorktreeFile } from '@shared/worktree-status'
import type { ListedFile } from './file-list'

export interface UncommittedFile extends ListedFile {
  /** The path as git's status gives it, which is how its diff is asked for and cached. */
  gitPath: string
}

export function toUncommittedFile(file: WorktreeFile, stats?: DiffStats): UncommittedFile {
  const { path: gitPath, status } = file
  const [path = gitPath, from] = fileNames(gitPath).toReversed()
  const counted = stats && Object.hasOwn(stats, path) ? stats[path] : undefined
  const size = isNewFile(file) ? 'new' : counted
  return { gitPath, path, from, letter: changedFileLetter(status), size, canOpen: !isDeleted(status) }
}

function changedFileLetter(status: string): string {
  if (status.startsWith('?')) return 'U'
  return [...'ADRM'].find((letter) => (letter === 'D' ? isDeleted(status) : status.includes(letter))) ?? status.trim()
}

/** In a conflict ("U"), a file that only one side has deleted is still there, and a commit would keep it. */
const isDeleted = (status: string) => status.includes('D') && !status.includes('U')
