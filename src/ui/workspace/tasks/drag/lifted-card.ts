import type { QueueGroupKey } from '@ui/project'
import { isMotionReduced } from '@ui/shell'
import { type Box, nearestBox, type Side } from '../nearest-box'
import { showCard } from '../show-card'
import type { DropTarget, TaskDragData } from './decide-drop'
import styles from './drag.module.css'

const MAKE_ROOM = 'translate 180ms cubic-bezier(0.2, 0, 0, 1)'
const GO_BACK = { duration: 180, easing: 'ease-out' }
/** Pixels from the edge of a list within which a dragged card scrolls it, and the pixels that it scrolls in a frame. */
const SCROLL_EDGE_PX = 56
const SCROLL_STEP_PX = 14

/** A place that the card can be dropped on. */
interface Place {
  target: DropTarget
  zone: HTMLElement
  /** The list's element of the card whose place it is. */
  item?: HTMLElement
}

/**
 * A card under the pointer, or led by arrow keys. It and the cards that make room for it are moved directly: drawing
 * them again for every step would take longer than a frame has.
 *
 * Columns are marked `data-drop-zone`, and cards that can be put in another order `data-sortable`.
 */
export class LiftedCard {
  place: Place | undefined
  private readonly copy: HTMLElement
  private readonly start: DOMRect
  private readonly moved = new Set<HTMLElement>()

  constructor(
    private readonly card: HTMLElement,
    private readonly area: HTMLElement,
    private readonly dragged: TaskDragData,
    private readonly canDrop: (target: DropTarget) => boolean,
  ) {
    this.start = card.getBoundingClientRect()
    this.copy = card.cloneNode(true) as HTMLElement
    this.copy.removeAttribute('data-card')
    this.copy.classList.add(styles.lifted as string)
    this.copy.inert = true
    const { left, top, width, height } = this.start
    Object.assign(this.copy.style, {
      left: `${Math.round(left)}px`,
      top: `${Math.round(top)}px`,
      width: `${width}px`,
      height: `${height}px`,
    })
    document.body.append(this.copy)
    card.dataset.lifted = ''
  }

  /** False once an agent has taken the issue, or someone has moved it. */
  get isInItsColumn(): boolean {
    return this.card.isConnected
  }

  /** The card's rectangle on the screen. */
  get box(): DOMRect {
    return this.copy.getBoundingClientRect()
  }

  /** The place in words. */
  get placeName(): string | undefined {
    const { zone, item } = this.place ?? {}
    return item ? `place ${item.ariaPosInSet} of ${item.ariaSetSize}` : (zone?.ariaLabel ?? undefined)
  }

  moveBy(x: number, y: number) {
    // Between two pixels its text would be blurred.
    this.copy.style.translate = `${Math.round(x)}px ${Math.round(y)}px`
  }

  /** Chooses the place under a point: a column, and in the card's own column one among its cards. */
  aimAt(x: number, y: number) {
    const zone = this.zones().find((element) => {
      const { left, right, top, bottom } = element.getBoundingClientRect()
      return x >= left && x <= right && y >= top && y <= bottom
    })
    if (!zone) return this.show(undefined)
    let nearest: HTMLElement | undefined
    let shortest = Number.POSITIVE_INFINITY
    for (const item of this.isOwn(zone) ? sortableItems(zone) : []) {
      const { top, bottom } = item.getBoundingClientRect()
      const distance = Math.max(top - y, y - bottom, 0)
      if (distance < shortest) [nearest, shortest] = [item, distance]
    }
    this.show(placeIn(zone, nearest))
  }

  /** Leads the card to the next place on that side. */
  step(side: Side) {
    // Its list no longer draws a place that was scrolled away.
    if (this.place?.item?.isConnected === false) this.show(undefined)
    showCard(this.place?.item ?? this.place?.zone ?? this.card)
    const places = this.zones().flatMap((zone) =>
      this.isOwn(zone) ? sortableItems(zone).map((item) => placeIn(zone, item)) : [placeIn(zone)],
    )
    const ownItem = this.card.closest<HTMLElement>('[data-item]')
    const current = this.place ? boxOf(this.place) : (ownItem ?? this.card).getBoundingClientRect()
    const isHere = (place: Place) => (place.item ?? place.zone) === (this.place?.item ?? this.place?.zone ?? ownItem)
    const next = nearestBox(
      current,
      side,
      places.filter((place) => !isHere(place) && (place.item === ownItem || this.canDrop(place.target))),
      boxOf,
    )
    if (!next) return
    ;(next.item ?? next.zone).scrollIntoView({ block: 'nearest', inline: 'nearest' })
    this.show(next)
    const { left, top } = boxOf(next)
    this.moveBy(left - this.start.left, top - this.start.top)
  }

  /** Moves the gap for the card after other cards were added, moved or removed. */
  refresh() {
    if (!this.isInItsColumn) this.release()
    else this.show(this.place?.item?.isConnected === false ? undefined : this.place)
  }

  /** Scrolls what lies under a point near its edge; tells whether it did. */
  scrollAt(x: number, y: number): boolean {
    const { area } = this
    const columns = [...area.querySelectorAll('[data-scroller]'), area.closest('[data-scroller]')]
    const column = columns.find((element) => {
      const { left = 0, right = 0 } = element?.getBoundingClientRect() ?? {}
      return x >= left && x <= right
    })
    const board = area.getBoundingClientRect()
    const list = column?.getBoundingClientRect() ?? board
    const before = [area.scrollLeft, column?.scrollTop]
    area.scrollLeft += stepAtEdge(x, board.left, board.right)
    if (column) column.scrollTop += stepAtEdge(y, list.top, list.bottom)
    return area.scrollLeft !== before[0] || column?.scrollTop !== before[1]
  }

  /** Takes the card from the pointer; the cards that made room stay until `release`. */
  drop() {
    this.copy.remove()
    delete this.place?.zone.dataset.over
    this.card.dataset.lifted = 'dropped'
  }

  /** Ends everything that shows the drag. */
  release() {
    delete this.card.dataset.lifted
    for (const { style } of this.moved) {
      style.transition = ''
      style.translate = ''
    }
    this.moved.clear()
  }

  /** Lets the card return to where it was. */
  goBack() {
    const finish = () => {
      this.copy.remove()
      this.release()
    }
    this.show(undefined)
    if (isMotionReduced()) finish()
    else this.copy.animate({ translate: [this.copy.style.translate || '0', '0'] }, GO_BACK).onfinish = finish
  }

  private show(place: Place | undefined) {
    const next = place && this.canDrop(place.target) ? place : undefined
    if (next?.zone !== this.place?.zone) {
      delete this.place?.zone.dataset.over
      if (next && !next.item) next.zone.dataset.over = ''
    }
    this.place = next
    this.makeRoom(next?.item)
  }

  private makeRoom(target: HTMLElement | undefined) {
    const own = this.card.closest<HTMLElement>('[data-item]')
    const zone = own?.closest<HTMLElement>('[data-drop-zone]')
    if (!own || !zone || (!target && this.moved.size === 0)) return
    const items = sortableItems(zone)
    const from = items.indexOf(own)
    const to = target ? items.indexOf(target) : from
    const ownBox = own.getBoundingClientRect()
    const targetBox = (target ?? own).getBoundingClientRect()
    for (const [index, item] of items.entries()) {
      let by = 0
      if (item === own) by = to > from ? targetBox.bottom - ownBox.bottom : targetBox.top - ownBox.top
      else if (index > from && index <= to) by = -ownBox.height
      else if (index >= to && index < from) by = ownBox.height
      const card = item.querySelector<HTMLElement>('[data-card]')
      if (!card || (by === 0 && !this.moved.has(card))) continue
      card.style.transition = isMotionReduced() ? '' : MAKE_ROOM
      card.style.translate = `0 ${by}px`
      this.moved.add(card)
    }
  }

  private isOwn = ({ dataset }: HTMLElement) => dataset.dropZone === this.dragged.groupKey
  private zones = () => [...this.area.querySelectorAll<HTMLElement>('[data-drop-zone]')]
}

function sortableItems(zone: HTMLElement): HTMLElement[] {
  return [...zone.querySelectorAll<HTMLElement>('[data-item]:has([data-sortable])')]
}

function placeIn(zone: HTMLElement, item?: HTMLElement): Place {
  const column = zone.dataset.dropZone as QueueGroupKey
  const placeOf = item?.querySelector<HTMLElement>('[data-sortable]')?.dataset.sortable
  return { target: { column, ...(placeOf && { placeOf: Number(placeOf) }) }, zone, item }
}

function stepAtEdge(position: number, start: number, end: number): number {
  if (position < start + SCROLL_EDGE_PX) return -SCROLL_STEP_PX
  return position > end - SCROLL_EDGE_PX ? SCROLL_STEP_PX : 0
}

/** Of a column only its upper end counts, where the card is shown. */
function boxOf({ zone, item }: Place): Box {
  if (item) return item.getBoundingClientRect()
  const { left, right } = zone.getBoundingClientRect()
  const top = zone.querySelector('header')?.getBoundingClientRect().bottom ?? 0
  return { left: left + 8, right: right - 8, top, bottom: top + 1 }
}
