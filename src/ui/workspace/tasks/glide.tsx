import { isMotionReduced } from '@ui/shell'
import { Component, type ComponentProps, createRef } from 'react'

const GLIDE = { duration: 220, easing: 'cubic-bezier(0.2, 0.8, 0.2, 1)' }
const FADE = { duration: 150, easing: 'ease-out' }

interface Placed {
  element: HTMLElement
  box: DOMRect
  list: Element | null
  /** The element that scrolls the list and clips it. */
  scroller: Element | null
}

interface Snapshot {
  cards: Map<string, Placed>
  scrollers: Map<Element | null, DOMRect | undefined>
  focused?: string
}

/** A card glides from where it was let go. */
export interface DroppedCard {
  id: string
  box: DOMRect
  /** Lets go of the cards that made room for it; they are about to get these places for good. */
  release: () => void
}

interface Props extends Omit<ComponentProps<'div'>, 'ref'> {
  /** Cards are animated only when this value changes, and not when a re-render has another reason, such as scrolling. */
  of: unknown
  dropped: { current: DroppedCard | null }
}

/**
 * Lets cards glide to their new places and fade out when they go, and keeps the focus on a card that moves. Elements
 * whose `data-card` is the same are the same card, in whichever column they stand.
 */
export class Glide extends Component<Props> {
  private readonly root = createRef<HTMLDivElement>()

  override getSnapshotBeforeUpdate({ of }: Props): Snapshot | null {
    if (of === this.props.of) return null
    const before = this.look()
    this.props.dropped.current?.release()
    return before
  }

  override componentDidUpdate(_: Props, __: unknown, before: Snapshot | null) {
    if (!before) return
    const after = this.look()
    if (before.focused && document.activeElement === document.body) {
      after.cards.get(before.focused)?.element.querySelector<HTMLElement>('[data-main]')?.focus({ preventScroll: true })
    }
    if (isMotionReduced()) return

    const root = this.root.current
    const dropped = this.props.dropped.current
    // Everything is measured before anything is moved, or the page would be laid out once for each card.
    const animations = [...before.cards].flatMap(([id, was]) => {
      const now = after.cards.get(id)
      if (!now) return was.list?.isConnected ? fadeOut(was, was.list) : []
      const isDropped = dropped?.id === id
      const from = isDropped ? dropped.box : was.box
      let x = from.left - now.box.left
      let y = from.top - now.box.top
      if (was.scroller === now.scroller && !isDropped) {
        // A movement of the whole column does not count as a movement of its cards.
        const [a, b] = [before.scrollers.get(was.scroller), after.scrollers.get(now.scroller)]
        x = 0
        y -= (a?.top ?? 0) - (b?.top ?? 0)
      }
      if (Math.abs(x) < 1 && Math.abs(y) < 1) return []
      // A dropped card stays above those that make room for it.
      const zIndex = isDropped ? 2 : 'auto'
      const path = [
        { transform: `translate(${x}px, ${y}px)`, zIndex },
        { transform: 'none', zIndex },
      ]
      if (x === 0 || !root) return () => now.element.animate(path, GLIDE)
      return flight(now, path, root)
    })
    for (const animate of animations) animate()
  }

  override render() {
    const { of, dropped, ...container } = this.props
    return <div ref={this.root} {...container} />
  }

  private look(): Snapshot {
    const elements = this.root.current?.querySelectorAll<HTMLElement>('[data-card]') ?? []
    const cards = new Map<string, Placed>()
    const scrollers = new Map<Element | null, DOMRect | undefined>()
    let focused: string | undefined
    for (const element of elements) {
      const id = element.dataset.card ?? ''
      const scroller = element.closest('[data-scroller]')
      cards.set(id, { element, box: element.getBoundingClientRect(), list: element.closest('ul'), scroller })
      if (!scrollers.has(scroller)) scrollers.set(scroller, scroller?.getBoundingClientRect())
      if (element.contains(document.activeElement)) focused = id
    }
    return { cards, scrollers, focused }
  }
}

/** Between columns a card would be cut off by both, so a copy flies above them. */
function flight({ element, box }: Placed, path: Keyframe[], root: Element): () => void {
  const place = placeIn(root, box)
  return () => {
    element.animate({ opacity: [0, 0] }, GLIDE.duration)
    const copy = copyTo(root, element, place)
    copy.animate(path, GLIDE).onfinish = () => copy.remove()
  }
}

function fadeOut({ element, box }: Placed, list: Element): () => void {
  const place = placeIn(list, box)
  return () => {
    const copy = copyTo(list, element, place)
    copy.animate({ opacity: [1, 0] }, FADE).onfinish = () => copy.remove()
  }
}

function placeIn(parent: Element, { left, top, width, height }: DOMRect): Partial<CSSStyleDeclaration> {
  const origin = parent.getBoundingClientRect()
  return {
    left: `${left - origin.left + parent.scrollLeft}px`,
    top: `${top - origin.top + parent.scrollTop}px`,
    width: `${width}px`,
    height: `${height}px`,
  }
}

function copyTo(parent: Element, element: HTMLElement, place: Partial<CSSStyleDeclaration>): HTMLElement {
  const copy = element.cloneNode(true) as HTMLElement
  copy.removeAttribute('data-card')
  copy.inert = true
  Object.assign(copy.style, { position: 'absolute', zIndex: '3', ...place })
  parent.append(copy)
  return copy
}
