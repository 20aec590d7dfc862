/*
 * Turns a usage report into the dashboard: the summary rows are priced and grouped by issue,
 * narrowed by the search and then sorted. The filtered groups feed the cards and the top issues,
 * while the sorted ones feed the table and the download, so a spreadsheet holds the issues that
 * the table lists. Search text and sort order live in the usage store, where other components can
 * change them. Costs are worked out here from token counts, so new prices need no new report.
 */
import { Button } from '@mantine/core'
import { notifications } from '@mantine/notifications'
import { EmptyState, SectionHeading, tellFailure } from '@ui/shell'
import { Download, SearchX } from 'lucide-react'
import { memo, useDeferredValue, useMemo, useState } from 'react'
import { exportUsageWorkbook } from '../export-workbook'
import { type Pricing, rowCostCents, sumCostCents } from '../pricing'
import { StatCards } from '../stat-cards'
import {
  filterIssueGroups,
  groupUsageByIssue,
  groupUsageBySession,
  type IssueUsageGroup,
  parseSearchTokens,
  sortIssueGroups,
} from '../usage-groups'
import { expandGroup, querySessionRows, type UsageQuery, type UsageReport, useUsageStore } from '../usage-store'
import { formatCostCents } from '../usage-texts'
import { usePricing } from '../use-pricing'
import { DailyCostChart } from './daily-cost-chart'
import styles from './dashboard.module.css'
import { TimeSpentChart } from './time-spent-chart'
import { TopIssuesChart } from './top-issues-chart'
import { UsageIssueTable } from './usage-issue-table'

const TOP_ISSUES = 7

/** The cards, the top issues and the table follow the search; the two charts over time do not. */
export const UsageDashboard = memo(function UsageDashboard({
  report,
  query,
}: {
  report: UsageReport
  query: UsageQuery
}) {
  const pricing = usePricing()
  // Typing first renders with the previous text; the filtering for the new one follows at a lower
  // priority and can be interrupted by the next key.
  const searchQuery = useDeferredValue(useUsageStore((state) => state.searchQuery))
  const sort = useUsageStore((state) => state.sort)
  // Grouping depends on the report and the prices alone, so a new search or sort order reuses the
  // groups.
  const groups = useMemo(() => groupUsageByIssue(report.summary.rows, pricing), [report, pricing])
  const tokens = parseSearchTokens(searchQuery)
  const filtered = filterIssueGroups(groups, tokens)
  const sorted = sortIssueGroups(filtered, sort)

  const { totalUsage, totalMergedPrs } = report.summary
  // Without search tokens the totals come from the report itself; with some they are added up from
  // the matching groups.
  const isSearching = tokens.length > 0
  // A session of several issues is in the group of each, but was paid for once.
  const totalCents = isSearching
    ? sumCostCents(filtered)
    : totalUsage.reduce((sum, row) => sum + rowCostCents(row, pricing), 0)
  const mergedPrs = isSearching ? filtered.reduce((sum, group) => sum + group.mergedPrs, 0) : totalMergedPrs
  // The average divides by at least 1, so a search without a match shows a cost of zero instead of
  // NaN.
  return (
    <div className={styles.dashboard}>
      <StatCards
        cards={[
          { label: 'Logged Usage', value: formatCostCents(totalCents) },
          { label: 'Logged Usage / Issue', value: formatCostCents(totalCents / Math.max(1, filtered.length)) },
          { label: 'Issues', value: filtered.length },
          { label: 'PRs', value: mergedPrs },
        ]}
      />
      <div className={styles.charts}>
        <DailyCostChart daily={report.daily} pricing={pricing} />
        <TopIssuesChart
          groups={filtered.filter(({ issueKey }) => issueKey).slice(0, TOP_ISSUES)}
          onChoose={(groupKey) => void expandGroup(groupKey, query)}
        />
        <TimeSpentChart rows={report.timeSpent} />
      </div>
      <div>
        <SectionHeading
          className={styles.toolbar}
          actions={<DownloadButton groups={sorted} query={query} pricing={pricing} />}
        >
          Usage by issue
        </SectionHeading>
        <UsageIssueTable groups={sorted} query={query} pricing={pricing} />
        {sorted.length === 0 && <EmptyState compact icon={SearchX} title="No issues or models match the search." />}
      </div>
    </div>
  )
})

/**
 * Fetches the sessions of the listed groups only when clicked, since the report's groups do not
 * carry them.
 */
function DownloadButton({
  groups,
  query,
  pricing,
}: {
  groups: IssueUsageGroup[]
  query: UsageQuery
  pricing: Pricing
}) {
  const loading = useUsageStore((state) => state.loading)
  const [isExporting, setExporting] = useState(false)

  // Repeats the group beside each of its sessions, because a spreadsheet row shows columns of
  // both.
  async function rowsOf(group: IssueUsageGroup) {
    const sessions = groupUsageBySession(await querySessionRows(group.groupKey, query), pricing)
    return sessions.map((session) => ({ group, session }))
  }

  // Queries all groups at once. Promise.all keeps their order, so the spreadsheet follows the
  // table, and a single failed query ends the export with the failure message and no file.
  async function download() {
    setExporting(true)
    try {
      const path = await exportUsageWorkbook((await Promise.all(groups.map(rowsOf))).flat(), query)
      notifications.show({ color: 'green', title: 'Spreadsheet saved', message: path, autoClose: 10_000 })
    } catch (error) {
      tellFailure('The spreadsheet could not be created')(error)
    } finally {
      // Runs after a failure too, or the button would keep its loading state.
      setExporting(false)
    }
  }

  return (
    <Button
      variant="default"
      size="xs"
      leftSection={<Download size={13} />}
      disabled={loading || groups.length === 0}
      loading={isExporting}
      onClick={() => void download()}
    >
      Download Excel
    </Button>
  )
}
