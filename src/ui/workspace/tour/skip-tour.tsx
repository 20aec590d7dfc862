/*
 * Lets the user leave the tour. The skip button only raises a flag in the tour store, and the
 * confirmation lowers it again or ends the tour.
 */
import { Button } from '@mantine/core'
import { useSettingsStore } from '@ui/project'
import { tellFailure } from '@ui/shell'
import styles from './tour.module.css'
import { useTourStore } from './tour-store'

export function TourSkipButton() {
  return (
    <button type="button" className={styles.skip} onClick={() => useTourStore.getState().setSkipConfirming(true)}>
      Skip tour
    </button>
  )
}

/**
 * The focus starts on Keep going, so Enter does not end the tour by accident.
 */
export function TourSkipConfirm() {
  return (
    <>
      <p>Are you sure? The tour won't restart.</p>
      <div className={styles.buttons}>
        <Button variant="default" onClick={endTour}>
          End tour
        </Button>
        <Button variant="default" onClick={addProjectAndEndTour}>
          Add a project
        </Button>
        <Button autoFocus onClick={() => useTourStore.getState().setSkipConfirming(false)}>
          Keep going
        </Button>
      </div>
    </>
  )
}

/**
 * The project dialog is not awaited: the tour ends even if adding the project fails.
 */
export function addProjectAndEndTour(): void {
  WindowBridge.browseAndAddProject().catch(tellFailure('The project could not be added'))
  endTour()
}

/** At the user's wish, so that the tour does not start again with the next window of the project. */
export function endTour(): void {
  // Closes the tour first, so a failed save costs only the record and shows a message.
  useTourStore.getState().dismiss()
  useSettingsStore.getState().markTourEnded().catch(tellFailure('The end of the tour could not be saved'))
}
