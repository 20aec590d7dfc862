import { Component, type ComponentProps, createRef } from 'react'
import styles from './glide.module.css'

const GLIDE = { duration: 220, easing: 'cubic-bezier(0.2, 0.8, 0.2, 1)' }
const FADE = { duration: 150, easing: 'ease-out' }

interface Placed {
  element: HTMLElement
  box: DOMRect
  /** The list it stands in, and what scrolls that list. */
  list: Element | null
  scroller: Element | null
}

interface Snapshot {
  cards: Map<string, Placed>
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
  /** Cards are followed when this changes; drawing again for another reason, such as scrolling, moves nothing. */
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
    const cards = this.cards()
    const focused = [...cards].find(([, { element }]) => element.contains(document.activeElement))
    this.props.dropped.current?.release()
    return { cards, focused: focused?.[0] }
  }

  override componentDidUpdate(_: Props, __: unknown, before: Snapshot | null) {
    if (!before) return
    const after = this.cards()
    if (before.focused && document.activeElement === document.body) {
      after.get(before.focused)?.element.querySelector<HTMLElement>('[data-main]')?.focus({ preventScroll: true })
    }

    if (matchMedia('(prefers-reduced-motion: reduce)').matches) return
    const dropped = this.props.dropped.current
    for (const [id, was] of before.cards) {
      const now = after.get(id)
      if (!now) fadeOut(was)
      else this.glide(dropped?.id === id ? dropped.box : was.box, was.scroller, now)
    }
  }

  private cards(): Map<string, Placed> {
    const elements = this.root.current?.querySelectorAll<HTMLElement>('[data-card]') ?? []
    return new Map(
      Array.from(elements, (element) => [
        element.dataset.card ?? '',
        {
          element,
          box: element.getBoundingClientRect(),
          list: element.closest('ul'),
          scroller: element.closest('[data-scroller]'),
        },
      ]),
    )
  }

  private glide(from: DOMRect, scroller: Element | null, { element, box, scroller: newScroller }: Placed) {
    const x = from.left - box.left
    const y = from.top - box.top
    if (Math.abs(x) < 1 && Math.abs(y) < 1) return
    const path = [{ transform: `translate(${x}px, ${y}px)` }, { transform: 'none' }]
    if (scroller === newScroller && x === 0) return void element.animate(path, GLIDE)

    // Between columns it would be cut off by both, so a copy flies above them.
    const root = this.root.current
    if (!root) return
    element.animate({ opacity: [0, 0] }, GLIDE.duration)
    const copy = copyOf(element, box, root)
    copy.animate(path, GLIDE).onfinish = () => copy.remove()
  }

  override render() {
    const { of, dropped, ...container } = this.props
    return <div ref={this.root} {...container} />
  }
}

function fadeOut({ element, box, list }: Placed) {
  if (!list?.isConnected) return
  const copy = copyOf(element, box, list)
  copy.animate({ opacity: [1, 0] }, FADE).onfinish = () => copy.remove()
}

function copyOf(element: HTMLElement, box: DOMRect, parent: Element): HTMLElement {
  const copy = element.cloneNode(true) as HTMLElement
  const { left, top } = parent.getBoundingClientRect()
  copy.removeAttribute('data-card')
  copy.classList.add(styles.copy as string)
  copy.inert = true
  Object.assign(copy.style, {
    left: `${box.left - left + parent.scrollLeft}px`,
    top: `${box.top - top + parent.scrollTop}px`,
    width: `${box.width}px`,
    height: `${box.height}px`,
    transform: 'none',
  })
  parent.append(copy)
  return copy
}
