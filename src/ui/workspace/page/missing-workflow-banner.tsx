import { Button, Text } from '@mantine/core'
import { useReadinessStore } from '@ui/project'
import { setActiveView } from '@ui/session/tabs'
import { Banner, useIvraCapabilitiesStore } from '@ui/shell'
import { useState } from 'react'
import { ConfirmModal } from '../dialogs/confirm-modal'

/** Shown for example while a branch is checked out that is older than the project's set-up. */
export function MissingWorkflowBanner({ directoryPath }: { directoryPath: string }) {
  const isMissing = useReadinessStore(({ isWorkflowMissing }) => isWorkflowMissing)
  const [isAsking, setIsAsking] = useState(false)
  if (!isMissing) return null

  async function setUpAfresh() {
    setIsAsking(false)
    await WindowBridge.ivraDirectory.forgetWorkflow(directoryPath)
    await useIvraCapabilitiesStore.getState().refreshCapabilityLevel()
    dismiss()
    // The set-up checklist is in the board's pane.
    setActiveView('tasks')
  }
  const ask = (
    <Button size="compact-sm" variant="default" onClick={() => setIsAsking(true)}>
      Set Up Afresh…
    </Button>
  )
  return (
    <Banner flush actions={ask} onDismiss={dismiss}>
      The project's folder has no .ivra/workflows.json at the moment. Until it has one again, Ivra goes on with the last
      one that it read.
      <ConfirmModal
        opened={isAsking}
        title="Set the project up afresh?"
        action="Set Up Afresh"
        onConfirm={setUpAfresh}
        onCancel={() => setIsAsking(false)}
      >
        <Text>
          This is for when you have deleted the file on purpose: the project then starts again with the default workflow
          and the built-in tracker. If you have only switched branches, cancel. The file is back once you switch back.
        </Text>
      </ConfirmModal>
    </Banner>
  )
}

const dismiss = () => useReadinessStore.setState({ isWorkflowMissing: false })
