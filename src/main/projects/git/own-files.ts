import { isDeepStrictEqual } from 'node:util'
import { readProjectFile } from '@main/core/files/project-file'
import { git } from '@main/core/git/git'
import { withoutIvraSettings } from '../workflow/agent-files'

/** What Ivra itself writes into every worktree. */
const OWN_FILES = ['.claude/settings.local.json']
const OWN_FOLDERS = ['.claude/hooks/ivra/', '.ivra/scripts/', '.ivra/scratch/']
/** Ivra adds its entries to these, and the rest is the user's. */
const SHARED_FILES = ['.mcp.json', '.claude/settings.json']

export interface ChangedFile {
  path: string
  /** Whether the commit that is checked out has the file. A new file that was staged does not count. */
  isCommitted: boolean
}

/** Leaves out the changes that Ivra made, so that those of the user and the agents remain. */
export async function withoutOwnChanges<File extends ChangedFile>(worktree: string, files: File[]): Promise<File[]> {
  const isWork = await Promise.all(
    files.map((file) => (SHARED_FILES.includes(file.path) ? hasUserChanges(worktree, file) : !isOwn(file))),
  )
  return files.filter((_, index) => isWork[index])
}

function isOwn({ path, isCommitted }: ChangedFile): boolean {
  if (path === '.ivra/workflows.json') return !isCommitted
  return OWN_FILES.includes(path) || OWN_FOLDERS.some((folder) => path.startsWith(folder))
}

async function hasUserChanges(worktree: string, { path, isCommitted }: ChangedFile): Promise<boolean> {
  const committed = isCommitted ? (await git(worktree, ['show', `HEAD:${path}`], { allow: [0, 128] })).stdout : ''
  const userPartOf = (text = '') => withoutIvraSettings(JSON.parse(text || '{}'))
  try {
    return !isDeepStrictEqual(userPartOf(committed), userPartOf(readProjectFile(worktree, path)))
  } catch {
    return isCommitted // Ivra never edits a file that it cannot parse.
  }
}
