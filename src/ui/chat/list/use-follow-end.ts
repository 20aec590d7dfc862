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
      if (isUpByUser && distance() > 1) follows.current = isHeld = false
      // The event of the last growth can come after the selection that holds the list.
      else if (distance() <= FOLLOW_THRESHOLD_PX && (!isHeld || box.scrollTop > last.current.top))
        follows.current = true
      last.current = { top: box.scrollTop, height: box.scrollHeight }
      report()
    }
    // Text must not move away under the pointer that selects it, nor before the user has copied it.
    let isPressed = false
    /** Only the selection holds the list, so it follows again without one. */
    let isHeld = false
    function press({ button }: PointerEvent) {
      if (button !== 0) return
      isPressed = true
      // At the end, an earlier selection no longer matters.
      if (distance() <= 1) hold(false)
    }
    function release() {
      const hasGrown = isPressed && box && box.scrollHeight > last.current.height
      isPressed = false
      if (hasGrown) requestAnimationFrame(() => follows.current && scrollToEnd())
    }
    function select() {
      const selection = getSelection()
      // A double click beside a text selects only its line break.
      const isSelected = selection?.toString().trim() && box?.contains(selection.anchorNode)
      if (isSelected ? follows.current : isHeld) hold(Boolean(isSelected))
    }
    function hold(isSelected: boolean) {
      isHeld = isSelected
      follows.current = !isSelected
      follow()
    }
    const follow = () => (follows.current && !isPressed ? scrollToEnd() : report())
    // The user may have left the window with a word selected, and must find what the agent asks.
    const observer = new ResizeObserver(() => (isHeld && box.querySelector('[data-prompt]') ? hold(false) : follow()))
    observer.observe(box)
    observer.observe(content.current)
    box.addEventListener('scroll', onScroll, { passive: true })
    const selecting = new AbortController()
    content.current.addEventListener('pointerdown', press, selecting)
    for (const end of ['pointerup', 'pointercancel']) window.addEventListener(end, release, selecting)
    document.addEventListener('selectionchange', select, selecting)
    scrollToEnd()
    return () => {
      observer.disconnect()
      box.removeEventListener('scroll', onScroll)
      selecting.abort()
    }
  }, [isShown, scrollToEnd])

  return { scroller, content, isAway, scrollToEnd }
}
