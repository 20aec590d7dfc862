import { Fragment, type ReactNode, useCallback, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { flushSync } from 'react-dom'

/** Pixels that are drawn beyond the visible part. The list is drawn again when fewer or more than the limits remain. */
const MARGIN = 360
const LEAST_MARGIN = 120
const MOST_MARGIN = 900
const DRAWN_AT_FIRST = 12

interface Props<Item> {
  items: Item[]
  idOf: (item: Item) => string
  /** The height of an item that has not been drawn yet. */
  usualHeight: number
  className?: string
  children: (item: Item) => ReactNode
}

interface Span {
  from: number
  to: number
  /** The item with the keyboard focus when it lies outside the span. It stays drawn, or the focus would be lost. */
  focused: number
}

/** Draws only what is near the visible part of the element around it that is marked `data-scroller`. */
export function WindowedList<Item>({ items, idOf, usualHeight, className, children }: Props<Item>) {
  const list = useRef<HTMLUListElement>(null)
  const [heights] = useState(() => new Map<string, number>())
  const [span, setSpan] = useState<Span>({ from: 0, to: DRAWN_AT_FIRST, focused: -1 })
  const ids = useMemo(() => items.map(idOf), [items, idOf])
  const heightOf = (id: string) => heights.get(id) ?? usualHeight

  const update = () => {
    const element = list.current
    const scroller = element?.closest('[data-scroller]')
    // Without a height, another view is shown in place of this one.
    if (!element || !scroller?.clientHeight) return
    const elements = [...element.children] as HTMLElement[]
    for (const item of elements) {
      // Rounded heights would add up, and the list would jump.
      if (item.dataset.item) heights.set(item.dataset.item, item.getBoundingClientRect().height)
    }

    const { top, height } = scroller.getBoundingClientRect()
    const above = top - element.getBoundingClientRect().top
    const allHeights = ids.map(heightOf)
    const around = (margin: number) => spanOf(allHeights, above - margin, above + height + margin)
    const focusedElement = elements.find((item) => item.contains(document.activeElement))
    const focused = focusedElement ? ids.indexOf(focusedElement.dataset.item ?? '') : -1
    setSpan((before) => {
      const least = around(LEAST_MARGIN)
      const most = around(MOST_MARGIN)
      const isEnough = before.from <= least.from && before.to >= least.to
      if (isEnough && before.to - before.from <= most.to - most.from)
        return before.focused === focused ? before : { ...before, focused }
      return { ...around(MARGIN), focused }
    })
  }

  const latestUpdate = useRef(update)
  useLayoutEffect(() => {
    latestUpdate.current = update
    update()
  })
  const follow = useCallback(() => latestUpdate.current(), [])
  useLayoutEffect(() => {
    const scroller = list.current?.closest('[data-scroller]')
    if (!scroller) return
    const observer = new ResizeObserver(follow)
    observer.observe(scroller)
    // An element above this list in the same scroller pushes the list down when it grows.
    if (scroller.firstElementChild) observer.observe(scroller.firstElementChild)
    // Drawn a frame later, fast scrolling would show gaps.
    const followNow = () => flushSync(follow)
    scroller.addEventListener('scroll', followNow, { passive: true })
    return () => {
      observer.disconnect()
      scroller.removeEventListener('scroll', followNow)
    }
  }, [follow])

  const { from, to, focused } = span
  const drawn = items.map((_, index) => index).slice(from, to)
  if (focused >= 0 && focused < from) drawn.unshift(focused)
  if (focused >= to && focused < items.length) drawn.push(focused)

  let next = 0
  const spaceUntil = (index: number) => {
    const height = ids.slice(next, index).reduce((sum, id) => sum + heightOf(id), 0)
    next = index + 1
    return height > 0 && <li aria-hidden style={{ height }} />
  }
  return (
    <ul ref={list} className={className}>
      {drawn.map((index) => {
        const item = items[index] as Item
        const id = ids[index]
        return (
          <Fragment key={id}>
            {spaceUntil(index)}
            <li data-item={id} aria-setsize={items.length} aria-posinset={index + 1}>
              {children(item)}
            </li>
          </Fragment>
        )
      })}
      {spaceUntil(items.length)}
    </ul>
  )
}

/** The items that lie between two heights, counted from the top of the list. */
function spanOf(heights: number[], top: number, bottom: number): { from: number; to: number } {
  let end = 0
  let from = 0
  while (from < heights.length && end + (heights[from] as number) <= top) end += heights[from++] as number
  let to = from
  while (to < heights.length && end < bottom) end += heights[to++] as number
  return { from, to }
}
