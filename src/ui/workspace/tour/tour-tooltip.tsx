/*
 * Points a tooltip at a step's target and cuts the target out of the dimmed backdrop. Target
 * rectangles and the tooltip's own size are measured separately, and a change in either places the
 * tooltip again. The footer's buttons drive the tour store, which then supplies the next step.
 */
import { Button } from '@mantine/core'
import { type CSSProperties, useCallback, useState } from 'react'
import { endTour, TourSkipButton } from './skip-tour'
import styles from './tour.module.css'
import { TourCard } from './tour-card'
import { backdropClipPath, padRect, placeTooltip, type Size, TOUR_CUTOUT_RADIUS } from './tour-geometry'
import { TourInlinePrompts } from './tour-prompts'
import { type Highlight, useTourStore } from './tour-store'
import { useTargetRects } from './use-target-rects'

/** Dims the window around the step's target, and shows the step beside it. */
export function TourTooltip({ step }: { step: Highlight }) {
  const rects = useTargetRects(step)
  const [size, measure] = useSize()
  const [target] = rects
  // Until the target can be measured, nothing is dimmed or shown, but the hook above keeps looking
  // for it.
  if (!target) return null

  const windowSize = { width: window.innerWidth, height: window.innerHeight }
  // The returned side may differ from the preferred one, so the card's `data-side` uses the result
  // and not the step's setting.
  const { side, top, left, arrowOffset } = placeTooltip(target, size, windowSize, step.tooltipPosition)
  // A blocking step passes no cutouts and no uncovered selectors, yet its target still gets the
  // glow.
  return (
    <>
      <div className={styles.backdrop} style={{ clipPath: backdropClipPath(step.blockInteraction ? [] : rects) }} />
      {rects.map((rect, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a step's targets keep their order.
        <div key={index} className={styles.glow} style={{ ...padRect(rect), borderRadius: TOUR_CUTOUT_RADIUS }} />
      ))}
      <TourCard
        ref={measure}
        className={`${styles.tooltip} ${step.tooltipClassName ?? ''}`}
        uncovered={step.blockInteraction ? [] : [step.targetSelector, ...(step.extraSelectors ?? [])]}
        data-side={side}
        style={{ top, left, width: step.tooltipWidth, '--arrow-offset': `${arrowOffset}px` } as CSSProperties}
      >
        {step.content}
        <TourInlinePrompts />
        <Footer step={step} />
      </TourCard>
    </>
  )
}

function Footer({ step: { hideBack, hideNext, dismissLabel = 'Got it' } }: { step: Highlight }) {
  const { currentStep, steps, advanceStep, goBack } = useTourStore()
  // The last button has to end the tour, because `advanceStep` at the last position finds no
  // further step and stays there.
  const isLast = currentStep === steps.length - 1
  return (
    <footer className={styles.footer}>
      <TourSkipButton />
      {!hideBack && currentStep !== 0 && (
        <Button variant="default" onClick={goBack}>
          Back
        </Button>
      )}
      {!hideNext && <Button onClick={isLast ? endTour : advanceStep}>{isLast ? dismissLabel : 'Next'}</Button>}
    </footer>
  )
}

/** The size of the element that gets the returned ref, known before it is first painted. */
function useSize() {
  const [size, setSize] = useState<Size>({ width: 0, height: 0 })
  // The ref must keep its identity. A new function on each render would make React attach it
  // again, and `read` would then set a new size object and cause another render without end.
  const ref = useCallback((element: HTMLDivElement) => {
    const read = () => setSize({ width: element.offsetWidth, height: element.offsetHeight })
    const observer = new ResizeObserver(read)
    observer.observe(element)
    read()
    return () => observer.disconnect()
  }, [])
  return [size, ref] as const
}
