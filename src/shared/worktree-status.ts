export interface WorktreeFile {
  /** As git prints it: quoted when it holds unusual letters, and "old -> new" for a rename. `fileNames` reads it. */
  path: string
  /** Git's two letters, index first: " M", "A ", "??". */
  status: string
  staged: boolean
}

export interface WorktreeStatus {
  branch: string
  ahead: number
  behind: number
  hasUpstream: boolean
  /**
   * Missing when it is ahead without having anything new: the user has replaced commits of the base, as `git commit --amend`
   * does, or the base has its changes already, such as after a squash.
   */
  hasOwnCommits?: boolean
  /** The user's base branch has its commits, but may not be pushed yet. */
  isInLocalBase?: boolean
  staged: number
  modified: number
  untracked: number
  files: WorktreeFile[]
  /** The number of further changed files, when there are too many to list. */
  unlisted: number
  /** Milliseconds since the epoch. */
  lastChecked: number
}

/** Whether the last commit lacks the file. Two A's, or A and U, are a conflict with a file that it has. */
export const isNewFile = ({ status }: WorktreeFile) => /^(\?\?|A[^AU])/.test(status)

/** Changed lines by file name. */
export type DiffStats = Record<string, { added: number; removed: number } | 'binary'>

export type CloneProgress = { line: string; done: false } | { line: ''; done: true; success: boolean; error?: string }

/** Compares two statuses without the time at which they were read. */
export function isSameWorktreeStatus(a: WorktreeStatus, b: WorktreeStatus): boolean {
  return (
    a.branch === b.branch &&
    a.ahead === b.ahead &&
    a.behind === b.behind &&
    a.hasUpstream === b.hasUpstream &&
    a.hasOwnCommits === b.hasOwnCommits &&
    a.isInLocalBase === b.isInLocalBase &&
    a.staged === b.staged &&
    a.modified === b.modified &&
    a.untracked === b.untracked &&
    a.unlisted === b.unlisted &&
    a.files.length === b.files.length &&
    a.files.every(({ path, status }, index) => path === b.files[index]?.path && status === b.files[index]?.status)
  )
}

const QUOTED = '"(?:\\\\.|[^"\\\\])*"'
const RENAME = new RegExp(`^(${QUOTED}|[^\\s"]+) -> (${QUOTED}|[^\\s"]+)$`)

/** The files that a `path` of git's names: one, or for a rename the old and the new one. */
export function fileNames(path: string): string[] {
  return (RENAME.exec(path)?.slice(1) ?? [path]).map(unquote)
}

const ESCAPES: Record<string, string> = { a: '\x07', b: '\b', f: '\f', n: '\n', r: '\r', t: '\t', v: '\v' }

function unquote(name: string): string {
  if (!/^".+"$/.test(name)) return name
  // A letter outside ASCII stands there as its bytes in UTF-8, each as an octal number.
  return name.slice(1, -1).replace(/(?:\\[0-7]{3})+|\\(.)/g, (escaped, letter?: string) => {
    if (letter) return ESCAPES[letter] ?? letter
    const bytes = escaped.slice(1).split('\\')
    return new TextDecoder().decode(Uint8Array.from(bytes, (byte) => Number.parseInt(byte, 8)))
  })
}
