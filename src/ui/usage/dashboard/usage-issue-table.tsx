/*
 * Shows one row per issue group and, below the open one, a row for each of its sessions. The table
 * does not sort: a click on a header writes the next sort order to the usage store, and the parent
 * passes the groups back in that order. The open group is in the store as well, together with its
 * session rows, so other parts of the dashboard can open one. A click on a session stores it with
 * its siblings as the session page.
 */
import { Loader } from '@mantine/core'
import { formatTimeAgo } from '@shared/format-timestamp'
import type { UsageSessionModelRow } from '@shared/schema/havrindel/v1/claude_cost_pb'
import { Check, ChevronDown, ChevronUp } from 'lucide-react'
import { Fragment, memo, useEffect, useRef } from 'react'
import { categoryLabel } from '../activity-categories'
import type { Pricing } from '../pricing'
import { Disclosure, GrowingRows, TOKEN_COLUMNS, TokenCells } from '../table-parts'
import table from '../tables.module.css'
import {
  groupUsageBySession,
  type IssueUsageGroup,
  nextSort,
  type SortColumn,
  type UsageFigures,
} from '../usage-groups'
import { expandGroup, type UsageQuery, useUsageStore } from '../usage-store'
import { formatCostCents, formatElapsedMs } from '../usage-texts'
import styles from './dashboard.module.css'

/**
 * The order must match the cells of GroupRow and FigureCells; the two narrow columns before these
 * are written out in the header. A width is scaled by a CSS variable, so 90 becomes calc(90px *
 * var(--column-scale)), and the title column sets none.
 */
const SORTABLE_COLUMNS: { key: SortColumn; header: string; tooltip: string; width?: number }[] = [
  { key: 'title', header: 'Issue', tooltip: 'Tracker issue or session group' },
  { key: 'costCents', header: 'Est. Cost', tooltip: 'Estimated API cost', width: 90 },
  ...TOKEN_COLUMNS.map((column) => ({ ...column, width: 70 })),
  {
    key: 'totalDurationMs',
    header: 'Duration',
    tooltip: 'Sum of time spent in each session (excludes idle time between sessions)',
    width: 86,
  },
  { key: 'endedAt', header: 'Last Activity', tooltip: 'Time of the most recent request', width: 108 },
]

interface TableProps {
  groups: IssueUsageGroup[]
  query: UsageQuery
  pricing: Pricing
}

export function UsageIssueTable({ groups, query, pricing }: TableProps) {
  const sort = useUsageStore((state) => state.sort)
  // Holds a single group key, so opening one group closes another. If that group is not among the
  // rows, as after a search, the index given to GrowingRows is -1.
  const expanded = useUsageStore((state) => state.expanded)
  return (
    <table className={`${table.table} ${styles.issues}`} aria-label="Usage by issue">
      <thead>
        <tr>
          <th style={{ width: 28 }} aria-label="Sessions" />
          <th style={{ width: 28 }} className={table.icon} title="Ivra merged a PR for this issue">
            PR
          </th>
          {SORTABLE_COLUMNS.map(({ key, header, tooltip, width }) => {
            // Undefined for the columns not sorted by, which leaves out both their arrow and
            // aria-sort.
            const direction = sort?.column === key ? sort.direction : undefined
            // The whole header cell takes the click. The button inside has no handler of its own
            // but can be reached by keyboard, and its click bubbles up to the cell.
            return (
              <th
                key={key}
                style={{ width: width && `calc(${width}px * var(--column-scale))` }}
                className={key === 'title' ? table.text : undefined}
                title={tooltip}
                aria-sort={direction && (direction === 'asc' ? 'ascending' : 'descending')}
                onClick={() => useUsageStore.setState({ sort: nextSort(sort, key) })}
              >
                <button type="button" className={table.sorter}>
                  {header}
                  {direction && (direction === 'asc' ? <ChevronUp size={12} /> : <ChevronDown size={12} />)}
                </button>
              </th>
            )
          })}
        </tr>
      </thead>
      <tbody>
        <GrowingRows rows={groups} include={groups.findIndex(({ groupKey }) => groupKey === expanded?.groupKey)}>
          {(group) => {
            const isExpanded = group.groupKey === expanded?.groupKey
            return (
              <Fragment key={group.groupKey}>
                <GroupRow group={group} isExpanded={isExpanded} query={query} />
                {isExpanded && <SessionRows group={group} rows={expanded.sessionRows} pricing={pricing} />}
              </Fragment>
            )
          }}
        </GrowingRows>
      </tbody>
    </table>
  )
}

/**
 * Takes a boolean instead of the store's expanded object, so that opening a group or receiving its
 * sessions renders only the rows whose state changes, as long as group and query stay the same
 * objects.
 */
const GroupRow = memo(function GroupRow(props: { group: IssueUsageGroup; isExpanded: boolean; query: UsageQuery }) {
  const { group, isExpanded, query } = props
  const { groupKey, issueKey, title } = group
  const row = useRef<HTMLTableRowElement>(null)
  // A group can also be opened from the top issues chart, when its row may be out of sight.
  // "nearest" does not scroll if the row is fully visible, and depending on isExpanded alone
  // avoids a second scroll when the sessions arrive.
  useEffect(() => {
    if (isExpanded) row.current?.scrollIntoView({ block: 'nearest' })
  }, [isExpanded])

  // Closing drops the session rows along with the key, so opening the group again goes through
  // expandGroup.
  const toggle = () =>
    isExpanded ? useUsageStore.setState({ expanded: undefined }) : void expandGroup(groupKey, query)
  // A group without an issue key shows its title, or failing that the first 20 characters of its
  // group key.
  return (
    <tr ref={row} className={table.clickable} onClick={toggle}>
      <td className={table.icon}>
        <Disclosure isOpen={isExpanded} label={`Sessions of ${issueKey || title}`} />
      </td>
      <td className={table.icon}>
        {group.mergedPrs > 0 && <Check size={14} className={styles.merged} role="img" aria-label="Merged" />}
      </td>
      <td className={table.text} title={title}>
        {issueKey ? (
          <>
            <b>{issueKey}</b> <span className={table.dimmed}>{title}</span>
          </>
        ) : (
          title || groupKey.slice(0, 20)
        )}
      </td>
      <FigureCells figures={group} durationMs={group.totalDurationMs} />
    </tr>
  )
})

/**
 * Undefined rows mean that the sessions are still loading, while an empty array draws nothing.
 */
function SessionRows({
  group,
  rows,
  pricing,
}: {
  group: IssueUsageGroup
  rows?: UsageSessionModelRow[]
  pricing: Pricing
}) {
  if (!rows) {
    return (
      <tr className={table.nested}>
        {/* Narrow windows hide the columns after these. Spanning those too would bring them back. */}
        <td colSpan={4} className={table.icon}>
          <Loader size={14} mx="auto" aria-label="Loading sessions" />
        </td>
      </tr>
    )
  }
  // The rows come per session and model; grouping them gives one entry per session with its models
  // collected.
  const siblings = groupUsageBySession(rows, pricing)
  // The index refers to the siblings in the order shown here, so both must come from the same
  // grouping.
  const open = (currentIndex: number) =>
    useUsageStore.setState({
      sessionPage: { issueKey: group.issueKey, issueTitle: group.title, siblings, currentIndex },
    })
  return siblings.map((session, index) => {
    const models = session.models.join(', ')
    return (
      <tr key={session.parentSessionId} className={`${table.clickable} ${table.nested}`} onClick={() => open(index)}>
        <td colSpan={2} />
        <td className={table.text} title={models}>
          <button type="button" className={styles.sessionLink}>
            {session.category ? (
              <>
                {categoryLabel(session.category)} <small>({models})</small>
              </>
            ) : (
              models
            )}
          </button>
        </td>
        <FigureCells figures={session} durationMs={session.durationMs} />
      </tr>
    )
  })
}

/**
 * Shared by issue and session rows, so that their figures stay under the same headers.
 */
function FigureCells({ figures, durationMs }: { figures: UsageFigures; durationMs: number }) {
  // The age of the last activity is measured at render time and does not advance until the row
  // renders again.
  return (
    <>
      <td className={table.cost}>{formatCostCents(figures.costCents)}</td>
      <TokenCells tokens={figures} />
      <td>{formatElapsedMs(durationMs)}</td>
      <td className={table.dimmed}>{figures.endedAt ? formatTimeAgo(figures.endedAt, Date.now()) : '-'}</td>
    </>
  )
}
