/** Local time to the millisecond; a text that is no time stays as it is. */
export function formatLogTime(timestamp: string): string {
  const time = new Date(timestamp)
  if (Number.isNaN(time.getTime())) return timestamp
  const two = (value: number) => String(value).padStart(2, '0')
  const fraction = String(time.getMilliseconds()).padStart(3, '0')
  return `${two(time.getHours())}:${two(time.getMinutes())}:${two(time.getSeconds())}.${fraction}`
}

export function formatLogDuration(ms: number): string {
  if (ms < 1) return '<1ms'
  return ms < 1000 ? `${Math.round(ms)}ms` : `${(ms / 1000).toFixed(2)}s`
}

export function formatElapsed(startMs: number, nowMs: number): string {
  // The clock ticks once a second and may be behind what has just begun.
  const seconds = Math.max(0, Math.floor((nowMs - startMs) / 1000))
  const minutes = Math.floor(seconds / 60)
  if (minutes < 1) return `${seconds}s`
  return minutes < 60 ? `${minutes}m` : `${Math.floor(minutes / 60)}h${minutes % 60}m`
}
