/**
 * Turns raw usage figures into short display texts, with fractions rounded for costs, tokens and
 * minutes but cut off for elapsed milliseconds.
 */
export function formatDollars(cents: number): string {
  return `$${(cents / 100).toFixed(2)}`
}

export function formatCostCents(cents: number): string {
  return cents < 1 ? '<$0.01' : formatDollars(cents)
}

export function formatTokenCount(count: number): string {
  if (count >= 1_000_000) return `${(count / 1_000_000).toFixed(1)}M`
  return count >= 1000 ? `${(count / 1000).toFixed(1)}K` : String(count)
}

export function formatMinutesDuration(minutes: number): string {
  // Rounded before it is split, or 119.8 minutes would read "1h 60m".
  const seconds = Math.round(minutes * 60)
  // Compares the rounded seconds: 0.995 minutes is 59.7 seconds, which rounds to 60 and so reads
  // "1m", not "60s".
  if (seconds < 60) return `${seconds}s`
  const whole = Math.round(minutes)
  const hours = Math.floor(whole / 60)
  const rest = (count: number, unit: string) => (count > 0 ? ` ${count}${unit}` : '')
  if (hours === 0) return `${whole}m`
  // From a day on the minutes are dropped: 1500 minutes are 25 hours and read "1d 1h".
  return hours < 24 ? `${hours}h${rest(whole % 60, 'm')}` : `${Math.floor(hours / 24)}d${rest(hours % 24, 'h')}`
}

export function formatElapsedMs(milliseconds: number): string {
  if (milliseconds <= 0) return '-'
  // Anything above zero but under a minute reads "0m"; the dash is kept for zero and less.
  const minutes = Math.floor(milliseconds / 60_000)
  return minutes < 60 ? `${minutes}m` : `${Math.floor(minutes / 60)}h ${minutes % 60}m`
}

export function formatSecondsDuration(seconds: number): string {
  return seconds < 60 ? `${seconds}s` : `${Math.floor(seconds / 60)}m ${seconds % 60}s`
}

export function formatSessionTimeRange(startedAt: string, endedAt: string): string {
  if (!startedAt) return ''
  const start = new Date(startedAt).toLocaleString(undefined, { dateStyle: 'medium', timeStyle: 'short' })
  // An empty end leaves just the start, and a given end adds its time without its date.
  return endedAt ? `${start} – ${new Date(endedAt).toLocaleTimeString(undefined, { timeStyle: 'short' })}` : start
}
