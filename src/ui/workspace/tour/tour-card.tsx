import { type ComponentProps, useEffect, useRef } from 'react'
import { TourSkipConfirm } from './skip-tour'
import styles from './tour.module.css'
import { useTourStore } from './tour-store'

/** The box that a step is shown in. The skip confirmation takes the place of its content. */
export function TourCard({ className = '', children, ...props }: ComponentProps<'div'>) {
  const skipConfirming = useTourStore((tour) => tour.skipConfirming)
  const body = useRef<HTMLDivElement>(null)
  // The next Tab then reaches the step's buttons, and not the covered window.
  useEffect(() => {
    if (!skipConfirming) body.current?.focus({ preventScroll: true })
  }, [skipConfirming])
  return (
    <div {...props} className={`${styles.card} ${className}`} data-confirming={skipConfirming || undefined}>
      <div ref={body} className={styles.prose} role="dialog" aria-label="Product tour" tabIndex={-1}>
        {skipConfirming ? <TourSkipConfirm /> : children}
      </div>
    </div>
  )
}
