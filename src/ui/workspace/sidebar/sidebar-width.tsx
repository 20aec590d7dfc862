import { useSettingsStore } from '@ui/project'
import { tellFailure } from '@ui/shell'
import { type KeyboardEvent, type PointerEvent, useRef, useState } from 'react'
import styles from './sidebar.module.css'

const MIN_WIDTH = 275
const MAX_WIDTH = 400
const KEY_STEP = 10

const clampWidth = (width: number) => Math.min(MAX_WIDTH, Math.max(MIN_WIDTH, width))

/** The width that the user has given this project's sidebar. */
export function useSidebarWidth() {
  const [width, setWidth] = useState(() => clampWidth(useSettingsStore.getState().repo?.sidebarWidth ?? 0))
  return {
    width,
    resize: (next: number) => setWidth(clampWidth(next)),
    save(next: number) {
      setWidth(clampWidth(next))
      const saving = useSettingsStore.getState().setSidebarWidth(clampWidth(next))
      saving.catch(tellFailure('The width of the sidebar could not be saved'))
    },
  }
}

interface Props {
  width: number
  onResize: (width: number) => void
  onResized: (width: number) => void
}

/** The sidebar's right edge, by which it is made wider. */
export function SidebarResizer({ width, onResize, onResized }: Props) {
  const start = useRef<{ x: number; width: number }>(null)

  function press(event: PointerEvent<HTMLElement>) {
    if (event.button !== 0) return
    // Else the drag selects text.
    event.preventDefault()
    event.currentTarget.setPointerCapture(event.pointerId)
    start.current = { x: event.clientX, width }
  }

  function drag({ clientX }: PointerEvent, tell: (width: number) => void) {
    if (start.current) tell(start.current.width + clientX - start.current.x)
  }

  function release(event: PointerEvent) {
    drag(event, onResized)
    start.current = null
  }

  const stepOf = ({ key }: KeyboardEvent) => ({ ArrowLeft: -KEY_STEP, ArrowRight: KEY_STEP })[key] ?? 0

  return (
    // biome-ignore lint/a11y/useSemanticElements: a rule cannot be moved.
    <div
      role="separator"
      aria-label="Width of the sidebar"
      aria-orientation="vertical"
      aria-valuenow={width}
      aria-valuemin={MIN_WIDTH}
      aria-valuemax={MAX_WIDTH}
      tabIndex={0}
      className={styles.resizer}
      onPointerDown={press}
      onPointerMove={(event) => drag(event, onResize)}
      onPointerUp={release}
      onPointerCancel={release}
      onKeyDown={(event) => onResize(width + stepOf(event))}
      onKeyUp={(event) => stepOf(event) && onResized(width)}
    />
  )
}
