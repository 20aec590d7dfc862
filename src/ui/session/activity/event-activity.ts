import type { IvraEvent } from '@shared/tab-events'
import type { AgentTab } from '@ui/project'
import type { Activity } from './activity-log'

const UNKNOWN_AGENT = 'Unknown agent'

export function deriveEventActivity({ type, tabId, body }: IvraEvent, tabs: AgentTab[]): Activity[] {
  if (type === 'ivra.v1.issueRejected') {
    const issueNumber = String(body.issueNumber)
    // The agent bridge sends rejections without a tab id.
    const tab = tabs.find((tab) => (tabId ? tab.id === tabId : tab.dispatchedIssueNumber === issueNumber))
    const tabName = tab?.name ?? UNKNOWN_AGENT
    const message = `${tabName} rejected #${issueNumber}: ${body.reason}`
    return [{ category: 'tabs', type: 'issue_rejected', message, tabId: tab?.id ?? tabId, tabName, issueNumber }]
  }

  if (type !== 'ivra.v1.readyToClose') return []
  const tab = tabs.find(({ id }) => id === tabId)
  if (tab && tab.role !== 'admin') return []
  const tabName = tab?.name ?? UNKNOWN_AGENT
  const message = String(body.message || `${tabName} is ready to close`)
  return [{ category: 'tabs', type: 'ready_to_close', message, tabId, tabName }]
}
