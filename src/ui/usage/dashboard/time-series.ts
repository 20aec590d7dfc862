import { ACTIVITY_CATEGORIES } from '../activity-categories'
import { groupRows } from '../usage-groups'

export interface TimeRow {
  day: string
  category: string
  durationSeconds: bigint
}

export interface StackedDay {
  day: string
  /** One per category, from the bottom up, in minutes. */
  bands: { from: number; to: number }[]
  total: number
}

/** Only the known categories and the days that occur. */
export function stackTimeSpent(rows: TimeRow[]) {
  const categories = ACTIVITY_CATEGORIES.filter(({ key }) => rows.some(({ category }) => category === key))
  const days = groupRows(rows, ({ day }) => day).map((rowsOfDay): StackedDay => {
    let total = 0
    const bands = categories.map(({ key }) => {
      const from = total
      for (const row of rowsOfDay) if (row.category === key) total += Number(row.durationSeconds) / 60
      return { from, to: total }
    })
    return { day: rowsOfDay[0].day, bands, total }
  })
  return { categories, days: days.sort((a, b) => a.day.localeCompare(b.day)) }
}

/** A round number of minutes of which four reach the largest total. */
export function tickStep(largestMinutes: number): number {
  const quarter = (largestMinutes || 60) / 4
  const magnitude = 10 ** Math.floor(Math.log10(quarter))
  return Math.max(1, ([1, 2, 5].find((factor) => quarter <= factor * magnitude) ?? 10) * magnitude)
}

/** The indexes of about six days and the last one. A label that would run into the last is left out. */
export function labelledDays(dayCount: number): number[] {
  const every = Math.ceil(dayCount / 6)
  const last = dayCount - 1
  const regular = Array.from({ length: Math.ceil(last / every) }, (_, index) => index * every)
  return [...regular.filter((index) => last - index >= last / 8), last]
}
