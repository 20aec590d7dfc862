/*
 * Tracks where a step's elements are on screen. Resizing, scrolling and document changes all go
 * through `measureSoon`, which replaces the pending frame, so a burst of events leads to one
 * measurement.
 */
import { isMotionReduced } from '@ui/shell'
import { useEffect, useState } from 'react'
import { measureElement, type Rect } from './tour-geometry'
import type { Highlight } from './tour-store'

/** The rectangles of a step's target and its extras, the target first. Empty while the target is absent or hidden. */
export function useTargetRects({ targetSelector, extraSelectors, scrollIntoView }: Highlight): Rect[] {
  const [rects, setRects] = useState<Rect[]>([])

  // `extraSelectors` is compared by identity, so a step must keep the same array between renders
  // or the observers are rebuilt.
  useEffect(() => {
    const sizes = new ResizeObserver(measureSoon)
    const documentChanges = new MutationObserver(measureSoon)
    const observed = new WeakSet<Element>()
    // A step that wants no scrolling counts as already scrolled; others scroll once, when the
    // target is first measured.
    let hasScrolled = !scrollIntoView
    let frame = requestAnimationFrame(measure)

    function measureSoon() {
      cancelAnimationFrame(frame)
      frame = requestAnimationFrame(measure)
    }

    function measure() {
      const elements = [targetSelector, ...(extraSelectors ?? [])].map((selector) => document.querySelector(selector))
      const [target] = elements
      const [rect, ...extras] = elements.map(measureElement)
      // Without a target the result is empty, even if extras were found. A target with two extras,
      // one of them hidden, gives two rectangles.
      const measured = rect ? [rect, ...extras.filter((extra) => extra !== undefined)] : []
      // Keeping the old array when nothing moved avoids a render.
      setRects((before) => (JSON.stringify(before) === JSON.stringify(measured) ? before : measured))

      // The target also moves when something beside it grows, which changes the size of its siblings.
      for (const element of [...elements, ...(target?.parentElement?.children ?? [])]) {
        if (!element || observed.has(element)) continue
        observed.add(element)
        sizes.observe(element)
      }
      // The whole document is watched only while the target is missing.
      if (rect) documentChanges.disconnect()
      else documentChanges.observe(document.body, { childList: true, subtree: true })

      if (!rect || hasScrolled) return
      hasScrolled = true
      target?.scrollIntoView({ behavior: isMotionReduced() ? 'auto' : 'smooth', block: 'nearest', inline: 'nearest' })
    }

    window.addEventListener('resize', measureSoon)
    // Scroll events of inner containers do not bubble, so they are caught in the capture phase.
    window.addEventListener('scroll', measureSoon, true)
    return () => {
      cancelAnimationFrame(frame)
      sizes.disconnect()
      documentChanges.disconnect()
      window.removeEventListener('resize', measureSoon)
      window.removeEventListener('scroll', measureSoon, true)
    }
  }, [targetSelector, extraSelectors, scrollIntoView])

  return rects
}
