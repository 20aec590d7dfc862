import { useCallback, useLayoutEffect, useRef, useState } from 'react'

const FOLLOW_THRESHOLD_PX = 50

/**
 * Keeps a scroll area at its end while its content grows, until the user scrolls up. It starts at the end each time it
 * is shown.
 */
export function useFollowEnd(isShown: boolean) {
  const scroller = useRef<HTMLDivElement>(null)
  const content = useRef<HTMLDivElement>(null)
  const follows = useRef(true)
  const last = useRef({ top: 0, height: 0 })
  const [isAway, setIsAway] = useState(false)

  const scrollToEnd = useCallback((behavior: ScrollBehavior = 'instant') => {
    follows.current = true
    setIsAway(false)
    const box = scroller.current
    if (!box) return
    box.scrollTo({ top: box.scrollHeight, behavior })
    last.current = { top: box.scrollTop, height: box.scrollHeight }
  }, [])

  // A list that gets shorter moves the position up, but leaves it at the end. Unless that is noted now, it looks as if the
  // user had scrolled when the list grows again before the scroll event.
  useLayoutEffect(() => {
    const box = scroller.current
    if (!isShown || !follows.current || !box || box.scrollTop >= last.current.top) return
    if (box.scrollHeight - box.scrollTop - box.clientHeight <= 1) scrollToEnd()
  })

  useLayoutEffect(() => {
    const box = scroller.current
    if (!isShown || !box || !content.current) return
    const distance = () => box.scrollHeight - box.scrollTop - box.clientHeight
    const report = () => setIsAway(!follows.current && distance() > FOLLOW_THRESHOLD_PX)

    // The direction decides, not the distance alone: the first pixels of a wheel turn must not be pulled back, and
    // content that grew since the last frame is no reason to let go.
    function onScroll() {
      if (!box) return
      // Content that shrinks also moves the position up.
      const isUpByUser = box.scrollTop < last.current.top && box.scrollHeight >= last.current.height
      if (isUpByUser && distance() > 1) follows.current = false
      else if (distance() <= FOLLOW_THRESHOLD_PX) follows.current = true
      last.current = { top: box.scrollTop, height: box.scrollHeight }
      report()
    }
    const observer = new ResizeObserver(() => (follows.current ? scrollToEnd() : report()))
    observer.observe(box)
    observer.observe(content.current)
    box.addEventListener('scroll', onScroll, { passive: true })
    scrollToEnd()
    return () => {
      observer.disconnect()
      box.removeEventListener('scroll', onScroll)
    }
  }, [isShown, scrollToEnd])

  return { scroller, content, isAway, scrollToEnd }
}
