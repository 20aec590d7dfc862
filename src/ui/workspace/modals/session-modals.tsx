import { List, Text } from '@mantine/core'
import {
  DirtyWorktreeModal,
  handleCloseWindowCancel,
  handleCloseWindowConfirm,
  handleEndSessionConfirm,
  StopSessionModal,
  useSessionDialogs,
} from '@ui/session/dialogs'
import { dismissCompletedTab } from '@ui/session/launch'
import { selectTab, useTabs } from '@ui/session/tabs'
import { UnsavedWorkWarning } from '@ui/shell'
import { useCloseQuestions } from '../actions/close-tabs'
import { ConfirmModal } from './confirm-modal'

export function SessionModals() {
  return (
    <>
      <EndActiveSessionModal />
      <StopSessionModal />
      <CloseCommandTabModal />
      <CloseWindowModal />
      <DirtyWorktreeModal />
    </>
  )
}

function EndActiveSessionModal() {
  const opened = useSessionDialogs((state) => state.endSessionConfirmOpen)
  return (
    <ConfirmModal
      opened={opened}
      title="End session?"
      action="Quit"
      focusAction
      isOnTop
      onConfirm={handleEndSessionConfirm}
      onCancel={() => useSessionDialogs.setState({ endSessionConfirmOpen: false })}
    >
      <Text>This will terminate the running session. Any in-progress work may be interrupted.</Text>
    </ConfirmModal>
  )
}

function CloseCommandTabModal() {
  const tabId = useCloseQuestions((state) => state.endingTabId) ?? ''
  const name = useTabs((state) => selectTab(tabId)(state)?.name)
  const close = () => useCloseQuestions.setState({ endingTabId: null })
  function confirm() {
    close()
    dismissCompletedTab(tabId)
  }
  return (
    <ConfirmModal
      opened={name !== undefined}
      title="End session?"
      action="Quit"
      focusAction
      onConfirm={confirm}
      onCancel={close}
    >
      <Text>
        This will stop the session for <b>{name}</b>. Any unsaved work will be lost.
      </Text>
    </ConfirmModal>
  )
}

function CloseWindowModal() {
  const names = useSessionDialogs((state) => state.closeWindowSessionNames)
  return (
    <ConfirmModal
      opened={names !== null}
      title="Active sessions running"
      action="Close Window"
      focusAction
      isOnTop
      onConfirm={handleCloseWindowConfirm}
      onCancel={handleCloseWindowCancel}
    >
      <Text>
        {names?.length === 1
          ? 'The following session is running. Closing this window will terminate it.'
          : 'The following sessions are running. Closing this window will terminate them.'}
      </Text>
      <List size="sm" spacing={2} mah={300} style={{ overflowY: 'auto' }}>
        {names?.map((name, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: command tabs can share a name.
          <List.Item key={index}>{name}</List.Item>
        ))}
      </List>
      <UnsavedWorkWarning />
    </ConfirmModal>
  )
}
