import { Text } from '@mantine/core'
import { discardAndLeaveEditor, keepEditing, useViewStore } from '@ui/session/tabs'
import { ConfirmModal } from './confirm-modal'

export function UnsavedChangesModal() {
  const opened = useViewStore((state) => state.unsavedChangesTarget !== null)
  return (
    <ConfirmModal
      opened={opened}
      title="Unsaved Changes"
      action="Discard"
      cancelLabel="Keep Editing"
      onConfirm={discardAndLeaveEditor}
      onCancel={keepEditing}
    >
      <Text>You have unsaved template customizations. Discard changes?</Text>
    </ConfirmModal>
  )
}
