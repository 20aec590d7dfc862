import { findTab } from '@main/projects'
import type { InternalNeeds } from './internal-method'

export type CallingSession = ReturnType<typeof createCallingSession>

/**
 * The session that makes a call, recognised by its tab's issue. When the user stops it while the call waits for a push
 * or the tracker, the tab may already have a new agent for its next issue, which the call must leave alone.
 */
export function createCallingSession(
  { connection, agents }: Pick<InternalNeeds, 'connection' | 'agents'>,
  tabId: string,
) {
  const issueOfTab = () => findTab(connection, tabId)?.dispatched_issue_number || ''
  const issue = issueOfTab()
  const isCurrent = () => issueOfTab() === issue
  return {
    isCurrent,
    end(lastStatus?: string): void {
      if (isCurrent()) void agents.end(tabId, lastStatus)
    },
  }
}
