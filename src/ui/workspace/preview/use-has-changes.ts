import { type AgentTab, useGitStatusStore } from '@ui/project'
import { workingDirectoryOf } from '@ui/session/tabs'

/**
 * Whether a tab has changes for a pull request: uncommitted files or, with Pair, commits, since the agent may have committed
 * everything while the user was elsewhere. Other agents can be on a branch with somebody else's commits.
 */
export function useHasChanges(tab: AgentTab): boolean {
  const isPair = tab.command === 'collaborate'
  return useGitStatusStore(({ statuses }) => {
    const status = statuses.get(workingDirectoryOf(tab))
    return Boolean(status?.files.length || (isPair && status?.hasOwnCommits))
  })
}
