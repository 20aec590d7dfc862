import { Button } from '@mantine/core'
import { setActiveView, useViewStore } from '@ui/session/tabs'
import { useHosting } from '../preview/pull-request/hosting'
import { closeSaveDialog, openSaveDialog, saveTemplateChanges, useWorkflowEditor } from './editor-store'
import { SaveTemplateChangesModal } from './save-template-changes-modal'

/** The editor's control in the title bar. */
export function SaveTemplatesButton() {
  const isDirty = useViewStore((state) => state.workflowDirty)
  return (
    <Button size="xs" disabled={!isDirty} onClick={openSaveDialog}>
      Save
    </Button>
  )
}

export function SaveTemplatesModal() {
  const opened = useWorkflowEditor((state) => state.isSaveDialogOpen)
  const files = useWorkflowEditor((state) => state.filesToSave)
  const { provider } = useHosting(opened)
  return (
    <SaveTemplateChangesModal
      opened={opened}
      files={files}
      scmProvider={provider}
      onSave={saveTemplateChanges}
      onClose={closeSaveDialog}
      onSuccessClose={() => {
        closeSaveDialog()
        setActiveView('new-agent')
      }}
    />
  )
}
