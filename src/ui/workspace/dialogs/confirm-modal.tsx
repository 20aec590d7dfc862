import { Button, Group, Modal, Stack } from '@mantine/core'
import { useLastValue } from '@ui/shell'
import type { ReactNode } from 'react'

interface Props {
  opened: boolean
  title: string
  /** The label of the red button. */
  action: string
  cancelLabel?: string
  /** Focuses the red button, so that Enter confirms. Otherwise Enter cancels. */
  focusAction?: boolean
  /** Lies above other dialogs. A shortcut can open it while one of them is open. */
  isOnTop?: boolean
  onConfirm(): unknown
  onCancel(): unknown
  children: ReactNode
}

/** Asks before something is ended or removed. */
export function ConfirmModal(props: Props) {
  const { opened, title, action, cancelLabel = 'Cancel', focusAction, isOnTop, onConfirm, onCancel, children } = props
  const text = useLastValue(opened ? children : null)
  return (
    <Modal
      opened={opened}
      title={title}
      withCloseButton={false}
      zIndex={isOnTop ? 'var(--ivra-z-popover)' : undefined}
      onClose={onCancel}
    >
      <Stack gap="md">{text}</Stack>
      <Group justify="flex-end" gap="sm" mt="lg">
        <Button variant="default" data-autofocus={!focusAction || undefined} onClick={() => onCancel()}>
          {cancelLabel}
        </Button>
        {/* A double click would also reach the button while the dialog fades out. */}
        <Button color="red" data-autofocus={focusAction || undefined} onClick={() => opened && onConfirm()}>
          {action}
        </Button>
      </Group>
    </Modal>
  )
}
