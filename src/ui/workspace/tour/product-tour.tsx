import { useBoardStore, useSettingsStore } from '@ui/project'
import { useTabs } from '@ui/session/tabs'
import { ErrorBoundary, lazyComponent, tellFailure } from '@ui/shell'
import { endTour } from './skip-tour'
import { useIsTourRunning, useTourStore } from './tour-store'

const ProductTourOverlay = lazyComponent(async () => ({ default: (await import('./tour-overlay')).ProductTourOverlay }))

/** Loads the overlay only when a tour runs. */
export function ProductTour() {
  if (!useIsTourRunning()) return null
  return (
    <ErrorBoundary name="ProductTour" fallback="inline">
      <ProductTourOverlay />
    </ErrorBoundary>
  )
}

/** Starts the tour when a demo project has been loaded, and starts or ends it when the menu says so. */
export function followProductTour(): () => void {
  const { dismiss } = useTourStore.getState()
  /** The workflow is read again now and then, which must not restart a tour that the user has ended. */
  let touredProjectId: string | undefined

  function startForDemo(): void {
    // Loading the tabs chooses a view, and would hide the board that the tour begins on.
    const { projectId, resumePhaseComplete } = useTabs.getState()
    if (!useBoardStore.getState().workflow?.demo || !resumePhaseComplete || projectId === touredProjectId) return
    touredProjectId = projectId
    if (useSettingsStore.getState().repo?.tourEnded) return
    if (useTourStore.getState().currentStep === null) startTour()
  }

  const stops = [
    useBoardStore.subscribe(startForDemo),
    useTabs.subscribe(startForDemo),
    WindowBridge.onStartProductTour(startTour),
    WindowBridge.onDismissTour(endTour),
    dismiss,
  ]
  return () => {
    for (const stop of stops) stop()
  }
}

function startTour(): void {
  import('./tour-steps')
    .then(({ TOUR_STEPS }) => useTourStore.getState().reset(TOUR_STEPS))
    .catch(tellFailure('The tour could not be started'))
}
