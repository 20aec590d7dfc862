/*
 * Lists one snapshot's issues, each joined with the tabs that work on it or follow it. The table
 * holds a clock that ticks once a second and hands the time down, so that the ages of in-flight
 * issues keep growing between snapshots.
 */
import { Table } from '@mantine/core'
import type { DiagnosticsIssue, DiagnosticsSnapshot, DiagnosticsTab } from '@shared/diagnostics'
import { useEffect, useState } from 'react'
import { issueKey } from './agents-table'
import { formatElapsed } from './console-times'
import { Cell, DiagnosticsTable, WARNING_COLOR } from './diagnostics-table'

export function IssuesTable({ tabs, issues }: DiagnosticsSnapshot) {
  const [now, setNow] = useState(Date.now)
  useEffect(() => {
    const clock = setInterval(() => setNow(Date.now()), 1000)
    return () => clearInterval(clock)
  }, [])

  return (
    <DiagnosticsTable
      columns={['Key', 'Title', 'Status', 'Label', 'Type', 'In-flight', 'Dispatched', 'Following']}
      rows={issues.map((issue) => <IssueRow key={issue.number} issue={issue} tabs={tabs} now={now} />)}
      empty="No issues on board."
    />
  )
}

function IssueRow({ issue, tabs, now }: { issue: DiagnosticsIssue; tabs: DiagnosticsTab[]; now: number }) {
  const { number, key, title, status, hasDispatchLabel, issuetype, queueState } = issue
  // A tab names its dispatched issue by a text, which may be the number or the key, so both are
  // compared. The leading check keeps a tab without a dispatched issue from matching an issue
  // whose key is equally empty.
  const dispatched = tabs.filter(
    ({ dispatchedIssueNumber: dispatched }) => dispatched && (dispatched === String(number) || dispatched === key),
  )
  const following = tabs.filter(({ followingIssueNumber }) => followingIssueNumber === number)
  return (
    <Table.Tr>
      <Cell text={issueKey(issue)} />
      <Cell text={title} />
      <Cell text={status} color="dimmed" />
      <Cell text={hasDispatchLabel ? 'ivra' : null} />
      <Cell text={issuetype} />
      <Cell text={describeInflight(issue, now)} color={queueState ? WARNING_COLOR : undefined} />
      <Cell text={namesOf(dispatched)} />
      <Cell text={namesOf(following)} />
    </Table.Tr>
  )
}

/**
 * A queue state hides the in-flight details. Otherwise a start 75 seconds ago in tab `main` gives
 * `1m → main`; without a timestamp, `trim` removes the leading space and leaves `→ main`.
 */
function describeInflight({ inflight, queueState }: DiagnosticsIssue, now: number): string | null {
  if (queueState) return queueState === 'queueing' ? 'Queueing…' : 'Unqueueing…'
  if (!inflight) return null
  const { timestamp, tabName, tabId } = inflight
  return `${timestamp ? formatElapsed(timestamp, now) : ''} → ${tabName || tabId}`.trim()
}

function namesOf(tabs: DiagnosticsTab[]): string {
  return tabs.map(({ name }) => name).join(', ')
}
