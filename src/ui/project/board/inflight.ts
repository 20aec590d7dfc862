import { INFLIGHT_TTL_MS } from '@shared/dispatch'
import type { BoardItem } from '@shared/issues'

/** An issue that was given to a tab and has not been seen to move yet. */
export interface InflightEntry {
  /** Milliseconds since the epoch. */
  timestamp: number
  /** The status at that time; empty when it was not on the board. */
  status: string
  tabId?: string
  /** Set by a hand-over: the session is already running, so closing the window must not clear its dispatch. */
  handOver?: true
}

/** The in-flight entries that are still valid after a board fetch. */
export function keepInflight(
  marks: ReadonlyMap<string, InflightEntry>,
  items: BoardItem[],
  now: number,
): ReadonlyMap<string, InflightEntry> {
  if (marks.size === 0) return marks
  const statuses = new Map(items.map(({ number, status }) => [String(number), status]))
  return new Map(
    [...marks].filter(([number, { timestamp, status }]) => {
      const found = statuses.get(number)
      return now - timestamp <= INFLIGHT_TTL_MS && (found === undefined || found === status)
    }),
  )
}
