import { useAgentTabsStore } from '@ui/session/activity'
import { usePermissionPromptStore, useStructuredChoiceStore } from '@ui/session/conversation'
import { EmptyState, isMotionReduced } from '@ui/shell'
import { Activity } from 'lucide-react'
import { type MouseEvent, memo, useEffect, useMemo, useRef, useState } from 'react'
import styles from './activity.module.css'
import { type ActivityFeedItem, buildActivityFeed } from './activity-feed'
import { ActivityRow } from './activity-row'
import { PermissionPromptCard } from './permission-prompt-card'
import { RelativeTimeClock } from './relative-time'
import { ReviewReadyCard } from './review-ready-card'
import { StructuredChoiceCard } from './structured-choice-card'

/** The activity log, with the open approvals and questions of all tabs, which can be answered in place. */
export const ActivitySidebar = memo(function ActivitySidebar() {
  const activityLog = useAgentTabsStore((state) => state.activityLog)
  const prompts = usePermissionPromptStore((state) => state.prompts)
  const choices = useStructuredChoiceStore((state) => state.choices)
  const feed = useMemo(() => buildActivityFeed(activityLog, prompts, choices), [activityLog, prompts, choices])
  const scroller = useScrollToEnd(feed)
  return (
    <aside className={styles.sidebar} aria-label="Activity" {...scroller}>
      {feed.length === 0 ? (
        <EmptyState compact icon={Activity} title="Waiting for activity…" />
      ) : (
        <RelativeTimeClock>
          <ol className={styles.feed} onClickCapture={ignoreSecondClick}>
            {feed.map(drawItem)}
          </ol>
        </RelativeTimeClock>
      )}
    </aside>
  )
})

function drawItem(item: ActivityFeedItem) {
  if (item.kind === 'structured_choice') return <StructuredChoiceCard key={item.key} choice={item.choice} />
  if (item.kind === 'prompt') {
    return <PermissionPromptCard key={item.key} prompt={item.prompt} position={item.position} total={item.total} />
  }
  const Entry = item.entry.type === 'human_review_ready' ? ReviewReadyCard : ActivityRow
  return <Entry key={item.key} entry={item.entry} />
}

/** An answered request leaves the feed, and the second click of a double click would answer the next one, unread. */
function ignoreSecondClick(event: MouseEvent): void {
  if (event.detail > 1) event.stopPropagation()
}

/** Waits while the pointer is over the feed, so that no other agent's button slides under a click. */
function useScrollToEnd(feed: ActivityFeedItem[]) {
  const ref = useRef<HTMLElement>(null)
  const scrolledFeed = useRef<ActivityFeedItem[]>(undefined)
  const [isHovered, setIsHovered] = useState(false)
  useEffect(() => {
    if (isHovered || scrolledFeed.current === feed) return
    const behavior = scrolledFeed.current && !isMotionReduced() ? 'smooth' : 'instant'
    ref.current?.scrollTo({ top: ref.current.scrollHeight, behavior })
    scrolledFeed.current = feed
  }, [feed, isHovered])
  return { ref, onPointerEnter: () => setIsHovered(true), onPointerLeave: () => setIsHovered(false) }
}
