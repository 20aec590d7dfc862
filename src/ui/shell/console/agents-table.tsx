/*
 * Renders the agents part of a diagnostics snapshot: a line on the dispatch gate, then a table
 * with one row per tab. For each tab it searches the issues for one that is in flight there and
 * hands it to the row, which displays its key. No state is held here, so what is shown follows
 * from the snapshot in the props.
 */
import { Table, Text } from '@mantine/core'
import type { DiagnosticsIssue, DiagnosticsSnapshot, DiagnosticsTab } from '@shared/diagnostics'
import styles from './console.module.css'
import { Cell, DiagnosticsTable, WARNING_COLOR } from './diagnostics-table'

export function AgentsTable({ gate, tabs, issues }: DiagnosticsSnapshot) {
  return (
    <>
      <div className={styles.gate}>
        <span>
          Dispatch:{' '}
          <Text span fw={600} c={gate.open ? 'var(--mantine-color-success)' : WARNING_COLOR}>
            {gate.open ? 'Ready' : 'Starting…'}
          </Text>
        </span>
        <Text c="dimmed">Workers: {gate.idleWorkers} idle</Text>
        <Text c="dimmed">Reviewers: {gate.idleReviewers} idle</Text>
      </div>
      <DiagnosticsTable
        columns={['Name', 'Role', 'Status', 'Session', 'Dispatched', 'Following', 'In-flight']}
        rows={tabs.map((tab) => (
          <AgentRow key={tab.id} tab={tab} inflight={issues.find((issue) => isInflightOn(issue, tab))} />
        ))}
        empty="No agents configured."
      />
    </>
  )
}

/**
 * The cells must stay in the order of the column titles in `AgentsTable`, as nothing else ties
 * them together.
 */
function AgentRow({ tab, inflight }: { tab: DiagnosticsTab; inflight?: DiagnosticsIssue }) {
  const { name, role, status, sessionType, dispatchedIssueNumber, followingIssueNumber } = tab
  return (
    <Table.Tr>
      <Cell text={name} />
      <Cell text={role} color="dimmed" />
      <Table.Td>
        <span className={styles.glyph} data-status={status} aria-hidden>
          {status === 'launching' ? '◌' : '●'}
        </span>
        {status}
      </Table.Td>
      <Cell text={sessionType} />
      <Cell text={dispatchedIssueNumber} />
      <Cell text={followingIssueNumber} />
      <Cell text={inflight && issueKey(inflight)} color={WARNING_COLOR} />
    </Table.Tr>
  )
}

/**
 * Either the id or the name is enough for a match, and an issue without an in-flight record
 * matches no tab. The caller takes the first hit, so with two matching issues the earlier one in
 * the list is shown.
 */
function isInflightOn({ inflight }: DiagnosticsIssue, { id, name }: DiagnosticsTab): boolean {
  return inflight !== null && (inflight.tabId === id || inflight.tabName === name)
}

/**
 * A null key falls back to the number, so number 8 gives '#8'.
 */
export function issueKey({ key, number }: DiagnosticsIssue): string {
  return key ?? `#${number}`
}
