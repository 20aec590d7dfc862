import { Modal } from '@mantine/core'
import { useSessionDialogs } from '@ui/session/dialogs'
import { lazyComponent } from '@ui/shell'
import { useState } from 'react'

const Sections = lazyComponent(() => import('./project-settings-sections'))

const close = () => useSessionDialogs.setState({ projectSettingsOpen: false })

/** The tracker, the accounts and the runtime of one project. */
export function ProjectSettingsModal({ repositoryName }: { repositoryName: string }) {
  const opened = useSessionDialogs((dialogs) => dialogs.projectSettingsOpen)
  const [isConfirming, setConfirming] = useState(false)
  return (
    <Modal
      opened={opened}
      onClose={close}
      closeOnEscape={!isConfirming}
      title={`${repositoryName} Settings`}
      size={560}
    >
      <Sections onClose={close} onConfirming={setConfirming} />
    </Modal>
  )
}
