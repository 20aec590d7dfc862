import type { KeyboardEvent as ReactKeyboardEvent, PointerEvent as ReactPointerEvent } from 'react'
import { SIDE_OF_KEY } from '../nearest-box'
import { showCard } from '../show-card'
import type { DropTarget, TaskDragData } from './decide-drop'
import { LiftedCard } from './lifted-card'

/** Shorter movements are clicks. */
const DRAG_STARTS_AT_PX = 5

interface Needs {
  /** Whether the card can be dropped at that place. */
  canDrop: (dragged: TaskDragData, target: DropTarget) => boolean
  onDrop: (dragged: TaskDragData, target: DropTarget, card: LiftedCard) => void
  /** For screen readers. */
  announce: (text: string) => void
}

/** Drags the cards of one area, which is marked `data-card-area`: by pointer, or with Space and the arrow keys. */
export class CardDrag {
  /** Ends the drag that is under way, and puts its card back. */
  private cancel: (() => void) | undefined
  private lifted: LiftedCard | undefined

  constructor(private readonly needs: Needs) {}

  /** For a card's `onPointerDown`. */
  press = (event: ReactPointerEvent<HTMLElement>, dragged: TaskDragData) => {
    const { button, currentTarget: card, pointerId, clientX, clientY } = event
    if (button !== 0) return
    this.cancel?.()
    let lifted: LiftedCard | undefined
    let [x, y] = [clientX, clientY]
    let frame = 0
    const { end, cancel, listen } = this.begin(() => {
      cancelAnimationFrame(frame)
      if (lifted) this.putBack(lifted, dragged)
    })

    const scroll = () => {
      if (lifted?.scrollAt(x, y)) lifted.aimAt(x, y)
      frame = requestAnimationFrame(scroll)
    }
    listen('pointermove', (event) => {
      if (event.pointerId !== pointerId) return
      ;[x, y] = [event.clientX, event.clientY]
      if (!lifted) {
        if (Math.hypot(x - clientX, y - clientY) < DRAG_STARTS_AT_PX) return
        lifted = this.lift(card, dragged)
        // The pointer keeps the card's cursor wherever it goes.
        card.setPointerCapture(pointerId)
        frame = requestAnimationFrame(scroll)
      } else lifted.aimAt(x, y)
      lifted.moveBy(x - clientX, y - clientY)
    })
    listen('pointerup', (event) => {
      if (event.pointerId !== pointerId) return
      end()
      cancelAnimationFrame(frame)
      if (!lifted) return
      ignoreNextClick()
      this.drop(lifted, dragged)
    })
    listen('pointercancel', cancel)
    listen('keydown', (event) => {
      if (event.key !== 'Escape' || !lifted) return
      consume(event)
      cancel()
    })
  }

  /** For the `onKeyDown` of the element in the card that has the focus. */
  key = (event: ReactKeyboardEvent<HTMLElement>, dragged: TaskDragData) => {
    const card = event.currentTarget.closest<HTMLElement>('[data-card]')
    if (event.key !== ' ' || event.repeat || this.cancel || !card) return
    event.preventDefault()
    showCard(card)
    const lifted = this.lift(card, dragged)
    const { end, cancel, listen } = this.begin(() => this.putBack(lifted, dragged))

    listen('keydown', (event) => {
      const side = SIDE_OF_KEY[event.key]
      if (event.key === 'Tab') return cancel()
      consume(event)
      if (side) {
        lifted.step(side)
        this.needs.announce(`${dragged.title}: ${lifted.placeName ?? 'its own place'}`)
      } else if (event.key === 'Escape') cancel()
      else if ((event.key === ' ' || event.key === 'Enter') && !event.repeat) {
        end()
        this.drop(lifted, dragged)
      }
    })
    listen('pointerdown', cancel)
  }

  /** To be called when other cards have come, gone or moved. */
  refresh = () => this.lifted?.refresh()

  dispose = () => this.cancel?.()

  private begin(putBack: () => void) {
    const events = new AbortController()
    const end = () => {
      events.abort()
      this.cancel = undefined
    }
    const cancel = () => {
      end()
      putBack()
    }
    this.cancel = cancel
    const listen = <Name extends keyof WindowEventMap>(name: Name, listener: (event: WindowEventMap[Name]) => void) =>
      window.addEventListener(name, listener, { signal: events.signal, capture: true })
    listen('blur', ({ target }) => target === window && cancel())
    return { end, cancel, listen }
  }

  private lift(card: HTMLElement, dragged: TaskDragData): LiftedCard {
    this.needs.announce(`Picked up ${dragged.title}`)
    const area = card.closest<HTMLElement>('[data-card-area]') ?? document.body
    this.lifted = new LiftedCard(card, area, dragged, (target) => this.needs.canDrop(dragged, target))
    return this.lifted
  }

  private drop(lifted: LiftedCard, dragged: TaskDragData) {
    const { place, placeName } = lifted
    if (!place || !lifted.isInItsColumn) return this.putBack(lifted, dragged)
    this.lifted = undefined
    this.needs.announce(`Dropped ${dragged.title}: ${placeName}`)
    this.needs.onDrop(dragged, place.target, lifted)
  }

  private putBack(lifted: LiftedCard, { title }: TaskDragData) {
    this.lifted = undefined
    lifted.goBack()
    this.needs.announce(`${title} is back in its place`)
  }
}

function consume(event: Event) {
  event.preventDefault()
  event.stopPropagation()
}

/** The click that follows a drop would open the card. */
function ignoreNextClick() {
  window.addEventListener('click', consume, { capture: true, once: true })
  setTimeout(() => window.removeEventListener('click', consume, { capture: true }))
}
