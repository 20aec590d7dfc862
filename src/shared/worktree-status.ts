export interface WorktreeFile {
  /** As git prints it: quoted when it holds unusual letters, and "old -> new" for a rename. */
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
  staged: number
  modified: number
  untracked: number
  files: WorktreeFile[]
  /** Milliseconds since the epoch. */
  lastChecked: number
}

/** Changed lines by file path. */
export type DiffStats = Record<string, { added: number; removed: number } | 'binary'>

export type CloneProgress = { line: string; done: false } | { line: ''; done: true; success: boolean; error?: string }
