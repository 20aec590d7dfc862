import type { QueueItem } from '@ui/project'
import type { Activity } from './activity-log'

export type QueueState = Record<string, QueueItem[]>

const QUEUE_NAMES: Record<string, string> = { worker: 'code agent queue', reviewer: 'AI review agent queue' }

/** One entry for each queue that has grown. */
export function deriveQueueActivity(queues: QueueState, before: QueueState): Activity[] {
  return Object.entries(queues).flatMap(([key, items]): Activity[] => {
    const earlier = before[key] ?? []
    const growth = items.length - earlier.length
    if (key === 'in_progress' || growth <= 0) return []

    const issues = growth === 1 ? 'issue' : 'issues'
    if (key !== 'human-review') {
      const message = `${growth} new ${issues} available for ${QUEUE_NAMES[key] ?? key}`
      return [{ category: 'queues', type: 'queue_changed', message }]
    }
    const known = new Set(earlier.map(({ id }) => id))
    const data = items.filter(({ id }) => !known.has(id))
    return [{ category: 'queues', type: 'human_review_ready', message: `${growth} ${issues} ready for review`, data }]
  })
}
