import { errorMessageOf } from '@shared/error-message'
import type {
  QueryUsageDailyChartResponse,
  QueryUsageSummaryResponse,
  UsageSessionModelRow,
  UsageTimeSpentRow,
} from '@shared/schema/havrindel/v1/claude_cost_pb'
import { createStore, tellFailure } from '@ui/shell'
import type { DateRange } from './date-range'
import { orThrow, usageClient } from './usage-client'
import type { SessionUsageGroup, Sort } from './usage-groups'

export interface UsageQuery extends DateRange {
  repositoryWindowId: string
}

/** The rows as they were loaded. They are priced when they are shown, so new prices need no reload. */
export interface UsageReport {
  summary: QueryUsageSummaryResponse
  daily: QueryUsageDailyChartResponse
  timeSpent: UsageTimeSpentRow[]
}

export interface SessionPage {
  issueKey: string
  issueTitle: string
  /** All sessions of the issue. */
  siblings: SessionUsageGroup[]
  currentIndex: number
}

interface UsageState {
  loading: boolean
  lastRefreshAt: string | undefined
  /** Raised by the refresh button. */
  refreshKey: number
  searchQuery: string
  report: UsageReport | undefined
  /** Why the latest load failed. The last report stays. */
  loadError: string | undefined
  sort: Sort | undefined
  /** `sessionRows` is undefined while they load. */
  expanded: { groupKey: string; sessionRows?: UsageSessionModelRow[] } | undefined
  /** Shown in place of the table. */
  sessionPage: SessionPage | undefined
}

export const useUsageStore = createStore<UsageState>(() => ({
  loading: false,
  lastRefreshAt: undefined,
  refreshKey: 0,
  searchQuery: '',
  report: undefined,
  loadError: undefined,
  sort: undefined,
  expanded: undefined,
  sessionPage: undefined,
}))
const { getState, setState } = useUsageStore

let latestLoad = 0

/** Loads may overlap; only the latest one changes what is shown. */
export async function loadUsage(query: UsageQuery): Promise<void> {
  const load = ++latestLoad
  const groupKey = getState().expanded?.groupKey
  setState({ loading: true })
  try {
    const [summary, daily, timeSpent, sessionRows] = await Promise.all([
      usageClient.queryUsageSummary(query).then(orThrow),
      usageClient.queryUsageDailyChart(query).then(orThrow),
      usageClient.queryUsageTimeSpent(query).then(orThrow),
      groupKey ? querySessionRows(groupKey, query) : undefined,
    ])
    if (load !== latestLoad) return
    let { expanded } = getState()
    if (expanded && expanded.groupKey === groupKey) expanded = { groupKey, sessionRows }
    setState({
      report: { summary, daily, timeSpent: timeSpent.rows },
      expanded: summary.rows.some((row) => row.groupKey === expanded?.groupKey) ? expanded : undefined,
      loadError: undefined,
      lastRefreshAt: new Date().toISOString(),
      loading: false,
    })
  } catch (error) {
    if (load === latestLoad) setState({ loadError: errorMessageOf(error), loading: false })
  }
}

export async function expandGroup(groupKey: string, query: UsageQuery): Promise<void> {
  const pending = { groupKey }
  setState({ expanded: pending })
  const sessionRows = await querySessionRows(groupKey, query).catch(tellFailure('The sessions could not be loaded'))
  if (getState().expanded === pending) setState({ expanded: sessionRows ? { groupKey, sessionRows } : undefined })
}

export async function querySessionRows(groupKey: string, query: UsageQuery): Promise<UsageSessionModelRow[]> {
  // An issue's URI contains a slash, a session id does not.
  return orThrow(await usageClient.queryUsageSessions({ ...query, groupKey, byIssueUri: groupKey.includes('/') })).rows
}

export function triggerRefresh(): void {
  setState(({ refreshKey }) => ({ refreshKey: refreshKey + 1 }))
}

export function setSearchQuery(searchQuery: string): void {
  setState({ searchQuery, sort: undefined })
}

export function resetToTable(): void {
  setState({ sessionPage: undefined })
}
