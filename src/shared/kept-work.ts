/** Work that was saved before a worktree was reset or a branch was moved. */
export interface KeptWork {
  kind: 'commits' | 'changes' | 'stash'
  /** `refs/ivra/saved/<commit>`, or `refs/stash`. */
  ref: string
  /** Restores the work when run in any worktree of the project. */
  restoreCommand: string
}

export interface ResetResult {
  kept: KeptWork[]
}

/** A Markdown message for the tab's chat; empty when nothing was kept. */
export function describeKeptWork(kept: KeptWork[]): string {
  return kept
    .map(({ kind, ref, restoreCommand }) => {
      const where = {
        commits: `Unpushed commits were saved as \`${ref}\`.`,
        changes: `Uncommitted changes were saved as \`${ref}\`.`,
        stash: 'Uncommitted changes were stashed.',
      }[kind]
      return `${where} To bring them back:\n\n\`\`\`sh\n${restoreCommand}\n\`\`\``
    })
    .join('\n\n')
}
