import { parseStatusUpdate } from '@shared/tab-status'
import type { AgentTab, TabMark } from '@ui/project'
import type { Activity } from './activity-log'

type Change = Pick<Activity, 'type' | 'message' | 'issueNumber' | 'prNumber'>
type Rule = (tab: AgentTab, before: Partial<AgentTab>) => Change | undefined

/** What the log says of a tab with this mark. */
const NEEDS: Record<TabMark, string | undefined> = {
  permission_prompt: 'waits for your approval',
  idle_prompt: 'waits for your next message',
  turn_failed: 'needs attention',
  // A question has a card of its own in the feed, and the status line tells of an agent that waits for a reply.
  structured_choice: undefined,
  turn_ended: undefined,
}

/** The log entry for a change of each tracked field, in the order of the entries. */
const RULES = {
  session({ name, session, isCompleted }) {
    if (!session && isCompleted) return undefined
    return { type: 'session_changed', message: `${name} session ${session ? 'started' : 'ended'}` }
  },

  isCompleted({ name, role, isCompleted }) {
    return isCompleted && role === 'admin' ? { type: 'agent_completed', message: `${name} completed` } : undefined
  },

  notificationState({ name, isCompleted, notificationState: state }, before) {
    const mark = state ?? before.notificationState
    if (!mark || !NEEDS[mark]) return undefined
    if (isCompleted && state === 'idle_prompt') return undefined
    return {
      type: 'needs_attention',
      message: state ? `${name} ${NEEDS[state]}` : `${name} attention resolved`,
    }
  },

  name({ name, role }, before) {
    if (!before.name || role !== 'admin') return undefined
    return { type: 'tab_renamed', message: `${before.name} renamed to ${name}` }
  },

  lastStatusUpdate({ name, isCompleted, lastStatusUpdate }, before) {
    const { message, hide_from_activity } = parseStatusUpdate(lastStatusUpdate) ?? {}
    if (isCompleted || !message || hide_from_activity) return undefined
    if (message === parseStatusUpdate(before.lastStatusUpdate)?.message) return undefined
    const prNumber = /#(\d+)/.exec(message)?.[1]
    if (/creating pr/i.test(message)) return { type: 'pr_created', message: `${name} created a PR`, prNumber }
    if (/merged to epic/i.test(message))
      return { type: 'pr_merged', message: `${name} merged PR to epic branch`, prNumber }
    return { type: 'agent_status', message: `${name}: ${message}` }
  },

  dispatchedIssueNumber({ name, command, dispatchedIssueNumber: issueNumber, dispatchedIssueTitle }, before) {
    if (before.dispatchedIssueNumber) return undefined
    const suffix = dispatchedIssueTitle ? ` — ${dispatchedIssueTitle}` : ''
    return command === before.command
      ? { type: 'issue_dispatched', message: `#${issueNumber} dispatched to ${name}${suffix}`, issueNumber }
      : { type: 'work_started', message: `${name} started work on #${issueNumber}${suffix}`, issueNumber }
  },

  gitBranch({ name, gitBranch }, before) {
    if (!gitBranch || !before.gitBranch) return undefined
    return { type: 'branch_changed', message: `${name} switched to ${gitBranch}` }
  },
} satisfies Partial<Record<keyof AgentTab, Rule>>

const TRACKED_TAB_FIELDS = Object.keys(RULES) as (keyof typeof RULES)[]

/** `before` is missing for a new tab. */
export function deriveTabActivity(tab: AgentTab, before: Partial<AgentTab> = {}): Activity[] {
  return TRACKED_TAB_FIELDS.flatMap((field) => {
    // A stored record and the window differ in how they write "none".
    const hasChanged = JSON.stringify(tab[field] || null) !== JSON.stringify(before[field] || null)
    const change = hasChanged ? RULES[field](tab, before) : undefined
    return change ? { ...change, category: 'tabs', tabId: tab.id, tabName: tab.name } : []
  })
}
