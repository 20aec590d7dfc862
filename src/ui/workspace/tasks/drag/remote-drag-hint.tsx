/*
 * Turns a press on a card that moves far enough into a short message beside the pointer, naming
 * the tracker that sets the order. The handlers share the place of the press and the time of the
 * last hint through refs, so pressing and moving cause no render; only the hint's position is
 * state. The caller spreads the handlers on its cards and renders the hint itself.
 */
import { Paper, Portal } from '@mantine/core'
import type { TrackerParams } from '@shared/issues'
import { type PointerEvent, useEffect, useMemo, useRef, useState } from 'react'
import { trackerDisplayName } from '../card-texts'
import styles from './drag.module.css'

const TRIES_APART_MS = 8000
const SHOWN_MS = 2200
const DRAG_STARTS_AT_PX = 6
const FROM_POINTER_PX = 10

/** Shows a hint when the user drags an issue that only the tracker can reorder. */
export function useRemoteDragHint(tracker: TrackerParams | null) {
  const [position, setPosition] = useState<{ x: number; y: number }>()
  const pressedAt = useRef<{ x: number; y: number }>(undefined)
  // Lets the first drag through at any time; with 0, drags in the first 8 seconds of the page
  // would show nothing.
  const lastShown = useRef(Number.NEGATIVE_INFINITY)

  useEffect(() => {
    if (!position) return
    const timer = setTimeout(() => setPosition(undefined), SHOWN_MS)
    return () => clearTimeout(timer)
  }, [position])

  // They touch only refs and a state setter, so one set of handlers serves for the component's
  // whole life.
  const handlers = useMemo(() => {
    const forget = () => {
      pressedAt.current = undefined
    }
    return {
      onPointerDown({ target, clientX: x, clientY: y }: PointerEvent) {
        if (!isInteractiveElement(target)) pressedAt.current = { x, y }
      },
      onPointerMove({ clientX: x, clientY: y, timeStamp }: PointerEvent) {
        const start = pressedAt.current
        // From (100, 100), a move to (104, 104) is about 5.7 px and still a click; (105, 104) is
        // about 6.4 px and a drag.
        if (!start || Math.hypot(x - start.x, y - start.y) < DRAG_STARTS_AT_PX) return
        // Comes before the time check, so one press makes one try at most, even when it came too
        // early for a hint.
        forget()
        if (timeStamp - lastShown.current < TRIES_APART_MS) return
        lastShown.current = timeStamp
        setPosition({ x, y })
      },
      onPointerUp: forget,
      onPointerCancel: forget,
      onPointerLeave: forget,
    }
  }, [])

  const hint = position && (
    <Portal>
      <Paper
        className={styles.hint}
        style={{ left: position.x + FROM_POINTER_PX, top: position.y + FROM_POINTER_PX }}
        role="status"
      >
        Reordering happens in {trackerDisplayName(tracker?.provider)}. Use your issue tracker to reprioritize.
      </Paper>
    </Portal>
  )
  return { handlers, hint }
}

/** Whether a pointer press hits a control on the card, and so does not drag the card. */
export function isInteractiveElement(target: EventTarget | null): boolean {
  // A card's main button has `data-main`, so a press on it can still start a drag. `closest` also
  // finds the button around a pressed icon.
  const control = target instanceof Element && target.closest('button, a, input, textarea, select, [role="button"]')
  return Boolean(control) && !(control as Element).hasAttribute('data-main')
}
