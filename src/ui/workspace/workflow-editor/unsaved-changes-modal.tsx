import { Text } from '@mantine/core'
import { discardAndLeaveEditor, keepEditing, useViewStore } from '@ui/session/tabs'
import { ConfirmModal } from '../dialogs/confirm-modal'
import { discardTemplateChanges } from './editor-store'

export function UnsavedChangesModal() {
  const opened = useViewStore((state) => state.unsavedChangesTarget !== null)
  return (
    <ConfirmModal
      opened={opened}
      title="Unsaved Changes"
      action="Discard"
      cancelLabel="Keep Editing"
      onConfirm={() => {
        discardTemplateChanges()
        discardAndLeaveEditor()
      }}
      onCancel={keepEditing}
    >
      <Text>You have unsaved template customizations. Discard changes?</Text>
    </ConfirmModal>
  )
}
