import { isMotionReduced } from '@ui/shell'
import { ChevronDown } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import styles from './chat-message-list.module.css'
import type { useFollowEnd } from './use-follow-end'

interface Props {
  following: ReturnType<typeof useFollowEnd>
  messageCount: number
  /** Keeps screen readers from announcing new messages. */
  isSilent: boolean
  children: ReactNode
}

/** The scrolling column of a chat, with a button that leads back to its end and counts what arrived meanwhile. */
export function ChatScroller({ following, messageCount, isSilent, children }: Props) {
  const { scroller, content, isAway, scrollToEnd } = following
  const [seenCount, setSeenCount] = useState(messageCount)
  if (!isAway && seenCount !== messageCount) setSeenCount(messageCount)
  const newCount = Math.max(0, messageCount - seenCount)
  return (
    <div className={styles.list}>
      <div ref={scroller} className={styles.scroller} data-away={isAway || undefined}>
        <div
          ref={content}
          className={styles.column}
          role="log"
          aria-label="Conversation"
          aria-live={isSilent ? 'off' : 'polite'}
          data-testid="chat-messages"
        >
          {children}
        </div>
      </div>
      {isAway && (
        <button
          type="button"
          className={styles.pill}
          aria-label={newCount > 0 ? `${newCount} new messages` : 'Scroll to bottom'}
          onClick={() => scrollToEnd(isMotionReduced() ? 'instant' : 'smooth')}
        >
          {newCount > 0 && <span>{`${newCount} new ${newCount === 1 ? 'message' : 'messages'}`}</span>}
          <ChevronDown size={14} />
        </button>
      )}
    </div>
  )
}
