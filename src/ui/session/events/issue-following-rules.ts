import { type AgentTab, hasOwnPr } from '@ui/project'

export type FollowingStep =
  /** The project's set-up has finished. */
  | { kind: 'dismiss'; tab: AgentTab }
  /** The user was watching `tab`, and `next` goes on with its issue. */
  | { kind: 'move-on'; tab: AgentTab; next: AgentTab }
  /** The user no longer follows the issue through `tab`, and maybe `next` goes on with it. */
  | { kind: 'let-go'; tab: AgentTab; next?: AgentTab }
  /** The AI review that the user was watching has passed the issue on to them. */
  | { kind: 'human-review'; tab: AgentTab; issueNumber: number }

interface Situation {
  tabs: AgentTab[]
  activeTabId: string
  /** The active tab's terminal that is shown in place of its chat. */
  activeSubtabId: string | null
  previousActiveTabId: string
  awaitsHumanReview(issueNumber: number): boolean
}

/** Decides what happens to completed tabs, so that the user's view follows an issue from agent to agent. */
export function decideFollowing(situation: Situation): FollowingStep[] {
  const { tabs, activeTabId, activeSubtabId, previousActiveTabId, awaitsHumanReview } = situation
  return tabs.flatMap((tab): FollowingStep | [] => {
    if (!tab.isCompleted) return []
    if (tab.role === 'admin' && tab.command === 'setup') return { kind: 'dismiss', tab }
    const { followingIssueNumber, dispatchedIssueNumber } = tab
    const issueNumber = followingIssueNumber || Number(dispatchedIssueNumber)
    const hasPr = tab.role === 'admin' && hasOwnPr(tab)
    if (!issueNumber && !hasPr) return []

    // A command tab keeps its issue number, but nobody works there once it is completed or has sent the issue back.
    const next = tabs.find(
      (other) =>
        !other.isCompleted &&
        other.dispatchedIssueNumber === String(issueNumber) &&
        (other.role !== 'admin' || awaitsHumanReview(issueNumber)),
    )
    if (tab.id === activeTabId) {
      // The user has come back to it.
      if (!followingIssueNumber) return []
      // The rest of a shell command must not be typed into the next agent's chat.
      if (activeSubtabId) return { kind: 'let-go', tab, next }
      if (next) return { kind: 'move-on', tab, next }
      return tab.role === 'reviewer' && awaitsHumanReview(issueNumber) ? { kind: 'human-review', tab, issueNumber } : []
    }
    // A tab that was kept for its pull request can close when the user leaves it after the merge.
    const wasLeft = (followingIssueNumber || hasPr) && tab.id === previousActiveTabId
    return wasLeft || (tab.role === 'admin' && next) ? { kind: 'let-go', tab, next } : []
  })
}
