import { Button } from '@mantine/core'
import { useReadinessStore } from '@ui/project'
import { SaveTemplateChangesModal } from '@ui/session/dialogs'
import { setActiveView, useViewStore } from '@ui/session/tabs'
import { closeSaveDialog, openSaveDialog, saveTemplateChanges, useWorkflowEditor } from './editor-store'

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
  const scmProvider = useReadinessStore((state) => state.scmProvider)
  return (
    <SaveTemplateChangesModal
      opened={opened}
      files={files}
      scmProvider={scmProvider}
      onSave={saveTemplateChanges}
      onClose={closeSaveDialog}
      onSuccessClose={() => {
        closeSaveDialog()
        setActiveView('new-agent')
      }}
    />
  )
}
