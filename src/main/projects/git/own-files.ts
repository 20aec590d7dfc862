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
  isTracked: boolean
}

/** The paths of the changes that the user or an agent made, without those that Ivra made. */
export async function withoutOwnChanges(worktree: string, files: ChangedFile[]): Promise<string[]> {
  const isWork = await Promise.all(
    files.map((file) => (SHARED_FILES.includes(file.path) ? hasUserChanges(worktree, file) : !isOwn(file))),
  )
  return files.filter((_, index) => isWork[index]).map(({ path }) => path)
}

function isOwn({ path, isTracked }: ChangedFile): boolean {
  if (path === '.ivra/workflows.json') return !isTracked
  return OWN_FILES.includes(path) || OWN_FOLDERS.some((folder) => path.startsWith(folder))
}

async function hasUserChanges(worktree: string, { path, isTracked }: ChangedFile): Promise<boolean> {
  const committed = isTracked ? (await git(worktree, ['show', `HEAD:${path}`], { allow: [0, 128] })).stdout : ''
  const userPartOf = (text = '') => withoutIvraSettings(JSON.parse(text || '{}'))
  try {
    return !isDeepStrictEqual(userPartOf(committed), userPartOf(readProjectFile(worktree, path)))
  } catch {
    return isTracked // Ivra never edits a file that it cannot parse.
  }
}
