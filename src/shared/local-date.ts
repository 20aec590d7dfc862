/** A date in the local time zone as YYYY-MM-DD. */
export function localDateText(date: Date): string {
  const pad = (value: number, digits = 2) => String(value).padStart(digits, '0')
  return `${pad(date.getFullYear(), 4)}-${pad(date.getMonth() + 1)}-${pad(date.getDate())}`
}

/** Local midnight of a YYYY-MM-DD date, or of a day relative to it. Undefined for any other text. */
export function localMidnight(dateText: string, addDays = 0): Date | undefined {
  const date = new Date(`${dateText}T00:00:00`)
  if (localDateText(date) !== dateText) return undefined
  date.setDate(date.getDate() + addDays)
  // Where daylight saving time begins at midnight, the parsed day started at one o'clock.
  date.setHours(0)
  return date
}
