import { Button, Group, Modal, Stack, Text, TextInput } from '@mantine/core'
import {
  handleCancelDelete,
  handleCancelFlexPicker,
  handleConfirmDelete,
  handleCopyCommand,
  handleSelectFlexCommand,
  worktreeRemoveCommand,
} from '@ui/session/launch'
import {
  handleCancelDeleteSubtab,
  handleCancelRename,
  handleConfirmDeleteSubtab,
  handleSaveRename,
  handleSaveSubtabRename,
  selectTab,
  setRenameValue,
  useTabDialogs,
  useTabs,
} from '@ui/session/tabs'
import { IconButton, useLastValue } from '@ui/shell'
import { Check, Copy } from 'lucide-react'
import type { FormEvent } from 'react'
import { MAX_TAB_NAME_LENGTH } from '../actions/agent-tabs'
import { removeIdleAgent, useCloseQuestions } from '../actions/close-tabs'
import { ConfirmModal } from './confirm-modal'

const FLEX_COMMANDS = ['Work', 'Build', 'Collaborate', 'Review']

export function TabModals() {
  return (
    <>
      <RenameModal />
      <DeleteTabModal />
      <RemoveIdleAgentModal />
      <CloseSubtabModal />
      <FlexCommandModal />
    </>
  )
}

/** For tabs and terminals. */
function RenameModal() {
  const { editingTabId, editingSubtabId, renameValue, renameError } = useTabDialogs()
  const tabName = useTabs((state) => selectTab(editingTabId ?? '')(state)?.name)
  const opened = tabName !== undefined || editingSubtabId !== null
  const title = useLastValue(opened ? `Rename ${tabName ?? 'terminal'}` : null)

  function save(event: FormEvent) {
    event.preventDefault()
    void (editingSubtabId ? handleSaveSubtabRename() : handleSaveRename())
  }

  return (
    <Modal opened={opened} title={title} size="sm" withCloseButton={false} onClose={handleCancelRename}>
      <form onSubmit={save}>
        <TextInput
          aria-label="Name"
          data-autofocus
          value={renameValue}
          error={renameError}
          maxLength={MAX_TAB_NAME_LENGTH}
          onFocus={(event) => event.currentTarget.select()}
          onChange={(event) => setRenameValue(event.currentTarget.value)}
        />
        <Group justify="flex-end" gap="sm" mt="lg">
          <Button variant="default" onClick={handleCancelRename}>
            Cancel
          </Button>
          <Button type="submit">Save</Button>
        </Group>
      </form>
    </Modal>
  )
}

function DeleteTabModal() {
  const tab = useTabDialogs((state) => state.deletingTab)
  const copied = useTabDialogs((state) => state.copied)
  return (
    <ConfirmModal
      opened={tab !== null}
      title="Delete tab?"
      action="Delete"
      onConfirm={handleConfirmDelete}
      onCancel={handleCancelDelete}
    >
      <Text>
        This removes the tab and its agent configuration, but won't delete the actual Git worktree or impact pending
        changes.
      </Text>
      {tab?.worktreePath && (
        <TextInput
          label="Run this command in your main repo directory to remove the worktree:"
          labelProps={{ fw: 400, mb: 'xs' }}
          readOnly
          value={worktreeRemoveCommand(tab.worktreePath)}
          styles={{ input: { fontFamily: 'var(--ivra-font-mono)', fontSize: 'var(--ivra-size-xs)' } }}
          rightSection={
            <IconButton
              icon={copied ? Check : Copy}
              label={copied ? 'Copied!' : 'Copy'}
              aria-label="Copy command"
              size="xs"
              onClick={() => handleCopyCommand()}
            />
          }
        />
      )}
    </ConfirmModal>
  )
}

function RemoveIdleAgentModal() {
  const tabId = useCloseQuestions((state) => state.removingTabId)
  const tab = useTabs(selectTab(tabId ?? ''))
  const close = () => useCloseQuestions.setState({ removingTabId: null })
  function confirm() {
    close()
    if (tab) removeIdleAgent(tab)
  }
  return (
    <ConfirmModal
      opened={tab !== undefined}
      title="Remove agent"
      action="Remove"
      focusAction
      onConfirm={confirm}
      onCancel={close}
    >
      <Text>
        Remove idle {tab?.role} "{tab?.name}"?
      </Text>
    </ConfirmModal>
  )
}

function CloseSubtabModal() {
  const subtab = useTabDialogs((state) => state.deletingSubtab)
  return (
    <ConfirmModal
      opened={subtab !== null}
      title="Close?"
      action="Delete"
      onConfirm={handleConfirmDeleteSubtab}
      onCancel={handleCancelDeleteSubtab}
    >
      <Text>
        This will close the terminal session for <b>{subtab?.name}</b> and remove it.
      </Text>
    </ConfirmModal>
  )
}

function FlexCommandModal() {
  const opened = useTabDialogs((state) => state.pendingCommandTabId !== null)
  return (
    <Modal opened={opened} title="Choose a command" size="xs" onClose={handleCancelFlexPicker}>
      <Stack gap="sm" pt={4}>
        {FLEX_COMMANDS.map((command, index) => (
          <Button
            key={command}
            variant="default"
            size="md"
            data-autofocus={index === 0 || undefined}
            onClick={() => void handleSelectFlexCommand(command)}
          >
            {command}
          </Button>
        ))}
      </Stack>
    </Modal>
  )
}
