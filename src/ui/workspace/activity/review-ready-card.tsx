import type { ActivityLogEntry } from '@ui/session/activity'
import { setActiveView } from '@ui/session/tabs'
import { memo } from 'react'
import { launchHumanReview } from '../actions/launch-command'
import styles from './activity.module.css'
import { ActivityIcon } from './activity-icon'
import { RelativeTime } from './relative-time'

const SHOWN_ISSUES = 3

export const ReviewReadyCard = memo(function ReviewReadyCard({ entry }: { entry: ActivityLogEntry }) {
  const { message, timestamp, data: issues = [] } = entry
  return (
    <li className={styles.card}>
      <div className={styles.header}>
        <ActivityIcon kind="human_review_ready" />
        <span className={styles.title}>{message}</span>
        <RelativeTime time={timestamp} />
      </div>
      <div className={styles.options}>
        {issues.slice(0, SHOWN_ISSUES).map(({ id, title }) => (
          <button key={id} type="button" className={styles.option} onClick={() => launchHumanReview(Number(id), title)}>
            {title}
          </button>
        ))}
        {issues.length > SHOWN_ISSUES && (
          <button type="button" className={styles.option} data-quiet onClick={() => setActiveView('tasks')}>
            {issues.length - SHOWN_ISSUES} more…
          </button>
        )}
      </div>
    </li>
  )
})
