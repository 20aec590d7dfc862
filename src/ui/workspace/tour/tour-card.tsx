import { useWindowEvent } from '@mantine/hooks'
import { type ComponentProps, useEffect, useRef } from 'react'
import { TourSkipConfirm } from './skip-tour'
import styles from './tour.module.css'
import { useTourStore } from './tour-store'

interface Props extends ComponentProps<'div'> {
  /** Selects what the step leaves uncovered. */
  uncovered?: string[]
}

/** The box that a step is shown in. The skip confirmation takes the place of its content. */
export function TourCard({ uncovered = [], className = '', children, ...props }: Props) {
  const skipConfirming = useTourStore((tour) => tour.skipConfirming)
  const body = useRef<HTMLDivElement>(null)
  // The next Tab then reaches the step's buttons, and not the covered window.
  useEffect(() => {
    if (!skipConfirming) body.current?.focus({ preventScroll: true })
  }, [skipConfirming])
  useWindowEvent('keydown', (event) => moveFocus(event, [`.${styles.card}`, `.${styles.floating}`, ...uncovered]))
  return (
    <div {...props} className={`${styles.card} ${className}`} data-confirming={skipConfirming || undefined}>
      <div ref={body} className={styles.prose} role="dialog" aria-label="Product tour" tabIndex={-1}>
        {skipConfirming ? <TourSkipConfirm /> : children}
      </div>
    </div>
  )
}

/** Lets the Tab key go round the tour and what it points to. The covered rest of the window would react unseen. */
function moveFocus(event: KeyboardEvent, selectors: string[]): void {
  const { key, shiftKey, ctrlKey, altKey, metaKey, defaultPrevented } = event
  if (key !== 'Tab' || ctrlKey || altKey || metaKey || defaultPrevented) return
  const areas = [...document.querySelectorAll(selectors.join())]
  const focused = document.activeElement as HTMLElement
  // The focus may be in a dialog above the tour, or in a view that the user has opened with a shortcut.
  if (focused !== document.body && !areas.some((area) => area.contains(focused))) return
  const stops = areas
    .flatMap((area) => [area, ...area.querySelectorAll('*')] as HTMLElement[])
    .filter((element) => element.tabIndex >= 0 && !element.matches(':disabled') && element.checkVisibility())
  const index = stops.indexOf(focused)
  event.preventDefault()
  if (shiftKey) stops.at(Math.max(index, 0) - 1)?.focus()
  else stops[(index + 1) % stops.length]?.focus()
}
