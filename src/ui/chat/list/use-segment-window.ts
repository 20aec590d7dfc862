import { type RefObject, useEffect, useState } from 'react'
import { flushSync } from 'react-dom'

const INITIAL_VISIBLE_SEGMENTS = 200
const LOAD_EARLIER_STEP = 200
/** About a screenful, which is drawn well within a frame's budget. */
const SEGMENTS_PER_FRAME = 10
/** With more new segments than this, the window is filled anew. */
const MOST_ADDED_AT_ONCE = 40

/**
 * The newest segments. When many arrive at once (a long chat is opened), the last screenful is drawn first and the rest
 * of the window follows frame by frame. What is in view never moves when segments are added above it, and while the user
 * reads or selects text, the window grows in place of dropping its first segments, which would move that text.
 */
export function useSegmentWindow<Segment>(
  segments: readonly Segment[],
  scroller: RefObject<HTMLElement | null>,
  isFollowing: boolean,
) {
  const total = segments.length
  const [limit, setLimit] = useState(INITIAL_VISIBLE_SEGMENTS)
  const [count, setCount] = useState(SEGMENTS_PER_FRAME)
  const [knownTotal, setKnownTotal] = useState(total)
  if (total !== knownTotal) {
    const added = total - knownTotal
    setKnownTotal(total)
    if (!isFollowing && added > 0) setCount(count + added)
    else if (added > MOST_ADDED_AT_ONCE) setCount(SEGMENTS_PER_FRAME)
    else if (added > 0) setCount(Math.min(limit, count + added))
  }

  const isFilling = count < Math.min(limit, total)
  useEffect(() => {
    if (!isFilling) return
    const frame = requestAnimationFrame(() => {
      const box = scroller.current
      const distanceFromEnd = box ? box.scrollHeight - box.scrollTop : 0
      // Synchronously, or a scroll between measuring and drawing would be undone.
      flushSync(() => setCount(Math.min(limit, count + SEGMENTS_PER_FRAME)))
      if (box) box.scrollTop = box.scrollHeight - distanceFromEnd
    })
    return () => cancelAnimationFrame(frame)
  }, [isFilling, count, limit, scroller])

  // Assistive tools handle an insertion a little later than the page.
  const [wasFilling, setWasFilling] = useState(false)
  useEffect(() => {
    const timer = setTimeout(setWasFilling, isFilling ? 0 : 200, isFilling)
    return () => clearTimeout(timer)
  }, [isFilling])

  return {
    /** Earlier segments are being inserted, which are no news. */
    isFilling: isFilling || wasFilling,
    visibleItems: segments.slice(-count),
    hasEarlier: total > Math.max(count, INITIAL_VISIBLE_SEGMENTS),
    loadEarlier: () => setLimit(Math.max(limit, count) + LOAD_EARLIER_STEP),
  }
}
