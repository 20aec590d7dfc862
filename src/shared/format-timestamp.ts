/** The time of day, and before it the date unless that is today; in the user's own language. */
export function formatTimestamp(time: string | number | Date, now: Date): string {
  const moment = new Date(time)
  const timeOfDay = moment.toLocaleTimeString(undefined, { hour: 'numeric', minute: '2-digit' })
  if (moment.toDateString() === now.toDateString()) return timeOfDay
  return `${moment.toLocaleDateString(undefined, { month: 'long', day: 'numeric' })}, ${timeOfDay}`
}

export function formatTimeAgo(time: string, now: number): string {
  const minutes = Math.floor((now - Date.parse(time)) / 60_000)
  if (minutes < 1) return 'just now'
  if (minutes < 60) return `${minutes}m ago`
  const hours = Math.floor(minutes / 60)
  return hours < 24 ? `${hours}h ago` : `${Math.floor(hours / 24)}d ago`
}
