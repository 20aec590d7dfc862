/** The time of day, and before it the date unless that is today; in the user's own language. */
export function formatTimestamp(time: string | number | Date, now = new Date()): string {
  const moment = new Date(time)
  const timeOfDay = moment.toLocaleTimeString(undefined, { hour: 'numeric', minute: '2-digit' })
  if (moment.toDateString() === now.toDateString()) return timeOfDay
  return `${moment.toLocaleDateString(undefined, { month: 'long', day: 'numeric' })}, ${timeOfDay}`
}
