import { fileNames, type WorktreeStatus } from '@shared/worktree-status'
import { withoutOwnChanges } from '../git/own-files'

export const STATUS_COMMAND = ['status', '--porcelain=v1', '--branch', '--untracked-files=all']

/**
 * Somebody may forget to ignore a folder with a hundred thousand files. All are counted, but to list them in every
 * window would hold everything up.
 */
const MOST_FILES = 5000

/** Reads what `STATUS_COMMAND` prints. Tracked files are all listed: most may turn out to be no changes. */
export function parseGitStatusPorcelain(output: string): WorktreeStatus {
  const status: WorktreeStatus = {
    ...parseBranch(lineAt(output, 0)),
    staged: 0,
    modified: 0,
    untracked: 0,
    files: [],
    unlisted: 0,
    lastChecked: Date.now(),
  }
  // To cut the text into a hundred thousand lines would take much longer than to count them.
  for (let start = output.indexOf('\n') + 1; start > 0; start = output.indexOf('\n', start) + 1) {
    if (output.charAt(start + 2) !== ' ') continue
    const index = output.charAt(start)
    const tree = output.charAt(start + 1)
    const staged = isChange(index)
    if (staged) status.staged++
    if (isChange(tree)) status.modified++
    if (index === '?') status.untracked++
    if (index === '?' && status.files.length >= MOST_FILES) status.unlisted++
    else status.files.push({ path: lineAt(output, start + 3), status: index + tree, staged })
  }
  return status
}

/**
 * Leaves out the changes that neither the user nor an agent has made. New files in a submodule do not count either: they are
 * usually build output, and no commit of this repository could save them.
 */
export async function withoutOwnFiles(worktree: string, status: WorktreeStatus): Promise<WorktreeStatus> {
  const changes = status.files.map((file) => ({
    file,
    path: fileNames(file.path).at(-1) ?? '',
    status: file.status,
  }))
  const work = new Set((await withoutOwnChanges(worktree, changes, 'untracked')).map(({ file }) => file))
  const own = status.files.filter((file) => !work.has(file)).map((file) => file.status)
  return {
    ...status,
    files: [...work],
    staged: status.staged - own.filter(([index = '']) => isChange(index)).length,
    modified: status.modified - own.filter(([, tree = '']) => isChange(tree)).length,
    untracked: status.untracked - own.filter(([index]) => index === '?').length,
  }
}

/** Leaves only as many files in the list as a window can show, and each only once. */
export function withFewFiles(status: WorktreeStatus): WorktreeStatus {
  // After `git rm --cached` a file is listed as deleted, and then as untracked. It is still there, so the latter counts.
  const files = [...new Map(status.files.map((file) => [file.path, file])).values()]
  const unlisted = status.unlisted + Math.max(0, files.length - MOST_FILES)
  return { ...status, files: files.slice(0, MOST_FILES), unlisted }
}

function lineAt(text: string, start: number): string {
  const end = text.indexOf('\n', start)
  return text.slice(start, end < 0 ? undefined : end)
}

/** Such as "## main...origin/main [ahead 2, behind 1]". */
function parseBranch(line: string): Pick<WorktreeStatus, 'branch' | 'hasUpstream' | 'ahead' | 'behind'> {
  const rest = /^## (?:No commits yet on )?(.*)/.exec(line)?.[1] ?? ''
  const [branch = '', upstream] = rest.split(' ', 1)[0]?.split('...') ?? []
  const distance = /\[(.*)\]$/.exec(rest)?.[1] ?? ''
  return {
    branch,
    // One of another name is mostly the branch that this one began at, such as the base. Commits are not pushed there.
    hasUpstream: upstream?.endsWith(`/${branch}`) ?? false,
    ahead: Number(/ahead (\d+)/.exec(distance)?.[1] ?? 0),
    behind: Number(/behind (\d+)/.exec(distance)?.[1] ?? 0),
  }
}

function isChange(letter: string): boolean {
  return !' ?!'.includes(letter)
}
