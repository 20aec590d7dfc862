import type { BoardItem } from '@shared/issues'
import { type AgentTab, useBoardStore, useGitStatusStore } from '@ui/project'
import { useConversation } from '@ui/session/conversation'
import { trackerDisplayName } from './card-texts'

/**
 * Says that an issue which is not done on the board has been closed at its tracker. A merge closes it too, and whoever
 * merges moves it right after. So it says nothing while the agent in `tab` works, or while its pull request is merged.
 */
export function useClosedText(item: BoardItem | undefined, tab?: AgentTab): string | undefined {
  const provider = useBoardStore(({ trackerParams }) => trackerParams?.provider)
  const isAgentWorking = useConversation(tab?.id ?? '', ({ isTurnRunning }) => isTurnRunning)
  const isMerging = useGitStatusStore(({ mergeInProgress }) => mergeInProgress.has(tab?.worktreePath ?? ''))
  return item?.is_closed && !isAgentWorking && !isMerging ? `Closed on ${trackerDisplayName(provider)}` : undefined
}
