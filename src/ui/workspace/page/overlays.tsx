import { memo } from 'react'
import { IdePicker } from '../ide/ide-picker'
import { SessionModals } from '../modals/session-modals'
import { TabModals } from '../modals/tab-modals'
import { UnsavedChangesModal } from '../modals/unsaved-changes-modal'

/** Dialogs and overlays of a project's window. Each is always mounted, and opens on its own condition. */
export const Overlays = memo(function Overlays() {
  return (
    <>
      <TabModals />
      <SessionModals />
      <UnsavedChangesModal />
      <IdePicker />
    </>
  )
})
