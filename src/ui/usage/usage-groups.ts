import type { UsageIssueModelRow, UsageSessionModelRow } from '@shared/schema/havrindel/v1/claude_cost_pb'
import { sumTokens, type TokenCounts } from '@shared/token-counts'
import { type Pricing, rowCostCents, type UsageRow } from './pricing'

export interface UsageFigures extends TokenCounts {
  costCents: number
  endedAt: string
  models: string[]
}

export interface IssueUsageGroup extends UsageFigures {
  /** The issue's URI, or the id of a session without an issue. */
  groupKey: string
  issueKey: string
  title: string
  mergedPrs: number
  totalDurationMs: number
}

export interface SessionUsageGroup extends UsageFigures {
  parentSessionId: string
  startedAt: string
  /** 0 when the start or the end is unknown. */
  durationMs: number
  /** Empty for none. */
  category: string
}

export type SortColumn = 'title' | 'endedAt' | 'costCents' | 'totalDurationMs' | keyof TokenCounts
export interface Sort {
  column: SortColumn
  direction: 'asc' | 'desc'
}

const { compare } = new Intl.Collator()

/** The latest activity first. */
export function groupUsageByIssue(rows: UsageIssueModelRow[], pricing: Pricing): IssueUsageGroup[] {
  return groupRows(rows, ({ groupKey }) => groupKey)
    .map((group) => {
      // Every row carries the duration of the whole group.
      const { groupKey, issueKey, title, totalDurationSeconds } = group[0]
      const mergedPrs = Math.max(...group.map(({ maxMergedPrs }) => maxMergedPrs))
      const totalDurationMs = Number(totalDurationSeconds) * 1000
      return { groupKey, issueKey, title, mergedPrs, totalDurationMs, ...figuresOf(group, pricing) }
    })
    .sort((a, b) => compare(b.endedAt, a.endedAt))
}

/** The earliest start first. */
export function groupUsageBySession(rows: UsageSessionModelRow[], pricing: Pricing): SessionUsageGroup[] {
  return groupRows(rows, ({ parentSessionId }) => parentSessionId)
    .map((group) => {
      const { parentSessionId, category } = group[0]
      const figures = figuresOf(group, pricing)
      const startedAt = group.map((row) => row.startedAt).sort()[0] ?? ''
      const durationMs = Math.max(0, Date.parse(figures.endedAt) - Date.parse(startedAt)) || 0
      return { parentSessionId, category, startedAt, durationMs, ...figures }
    })
    .sort((a, b) => compare(a.startedAt, b.startedAt))
}

/** Words and "quoted phrases", in lower case. */
export function parseSearchTokens(search: string): string[] {
  return [...search.toLowerCase().matchAll(/"([^"]*)"|\S+/g)].map(([word, phrase]) => phrase ?? word)
}

/** Keeps the groups that match at least one token, or all when there is none. */
export function filterIssueGroups(groups: IssueUsageGroup[], tokens: string[]): IssueUsageGroup[] {
  if (tokens.length === 0) return groups
  return groups.filter(({ issueKey, title, models }) =>
    [issueKey, title, ...models].some((text) => tokens.some((token) => text.toLowerCase().includes(token))),
  )
}

/** Clicks on one column go through descending, ascending and unsorted. */
export function nextSort(current: Sort | undefined, column: SortColumn): Sort | undefined {
  if (current?.column !== column) return { column, direction: 'desc' }
  return current.direction === 'desc' ? { column, direction: 'asc' } : undefined
}

export function sortIssueGroups(groups: IssueUsageGroup[], sort: Sort | undefined): IssueUsageGroup[] {
  if (!sort) return groups
  const { column, direction } = sort
  const nameOf = ({ issueKey, title, groupKey }: IssueUsageGroup) =>
    issueKey ? `${issueKey} ${title}` : title || groupKey
  const ascending = (a: IssueUsageGroup, b: IssueUsageGroup) => {
    if (column === 'title') return compare(nameOf(a), nameOf(b))
    return column === 'endedAt' ? compare(a.endedAt, b.endedAt) : a[column] - b[column]
  }
  return groups.toSorted(direction === 'asc' ? ascending : (a, b) => ascending(b, a))
}

/** Groups, and the rows in each, keep the order in which they first occur. */
export function groupRows<Row>(rows: readonly Row[], keyOf: (row: Row) => string): [Row, ...Row[]][] {
  const groups = new Map<string, [Row, ...Row[]]>()
  for (const row of rows) {
    const group = groups.get(keyOf(row))
    if (group) group.push(row)
    else groups.set(keyOf(row), [row])
  }
  return [...groups.values()]
}

function figuresOf(rows: (UsageRow & { endedAt: string })[], pricing: Pricing): UsageFigures {
  return {
    ...sumTokens(rows),
    costCents: rows.reduce((sum, row) => sum + rowCostCents(row, pricing), 0),
    endedAt: rows.map(({ endedAt }) => endedAt).sort()[rows.length - 1] ?? '',
    models: [...new Set(rows.map(({ model }) => model))],
  }
}
