import { Fragment, type ReactNode, useCallback, useLayoutEffect, useRef, useState } from 'react'

/** Pixels above and below the visible part that are drawn too. */
const MARGIN = 400
const DRAWN_AT_FIRST = 24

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
  /** An item outside of the span that has the keyboard's focus, which it would lose with its element. */
  focused: number
}

/** Draws only what is near the visible part of the element around it that is marked `data-scroller`. */
export function WindowedList<Item>({ items, idOf, usualHeight, className, children }: Props<Item>) {
  const list = useRef<HTMLUListElement>(null)
  const [heights] = useState(() => new Map<string, number>())
  const [span, setSpan] = useState<Span>({ from: 0, to: DRAWN_AT_FIRST, focused: -1 })
  const heightOf = (item: Item) => heights.get(idOf(item)) ?? usualHeight

  const update = () => {
    const element = list.current
    const scroller = element?.closest('[data-scroller]')
    if (!element || !scroller) return
    const elements = [...element.children] as HTMLElement[]
    for (const { dataset, offsetHeight } of elements) if (dataset.item) heights.set(dataset.item, offsetHeight)

    const visible = scroller.getBoundingClientRect()
    const top = visible.top - element.getBoundingClientRect().top - MARGIN
    const bottom = top + visible.height + 2 * MARGIN
    let end = 0
    let from = 0
    for (; from < items.length; from++) {
      const height = heightOf(items[from] as Item)
      if (end + height > top) break
      end += height
    }
    let to = from
    for (; to < items.length && end < bottom; to++) end += heightOf(items[to] as Item)

    const focusedElement = elements.find((item) => item.contains(document.activeElement))
    const focused = focusedElement ? items.findIndex((item) => idOf(item) === focusedElement.dataset.item) : -1
    const isSame = (before: Span) => before.from === from && before.to === to && before.focused === focused
    setSpan((before) => (isSame(before) ? before : { from, to, focused }))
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
    // What stands before this list in the same scroller pushes it down when it grows.
    if (scroller.firstElementChild) observer.observe(scroller.firstElementChild)
    scroller.addEventListener('scroll', follow, { passive: true })
    return () => {
      observer.disconnect()
      scroller.removeEventListener('scroll', follow)
    }
  }, [follow])

  const { from, to, focused } = span
  const drawn = items.map((_, index) => index).slice(from, to)
  if (focused >= 0 && focused < from) drawn.unshift(focused)
  if (focused >= to && focused < items.length) drawn.push(focused)

  let next = 0
  const spaceUntil = (index: number) => {
    const height = items.slice(next, index).reduce((sum, item) => sum + heightOf(item), 0)
    next = index + 1
    return height > 0 && <li aria-hidden style={{ height }} />
  }
  return (
    <ul ref={list} className={className}>
      {drawn.map((index) => {
        const item = items[index] as Item
        const id = idOf(item)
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
