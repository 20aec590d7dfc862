/*
 * Shows the confirmation dialogs for closing a window and for quitting, and sends the user's
 * answer back over the window bridge. Both use the same component, fed with a `Question` that
 * bundles the texts with the calls for listening and answering. A pushed request opens the dialog;
 * confirming or cancelling closes it and sends the matching reply.
 */
import { Button, Group, Modal, Stack, Text } from '@mantine/core'
import { useFocusReturn } from '@mantine/hooks'
import { useEffect, useState } from 'react'
import { UnsavedWorkWarning, useUnsavedWork } from './unsaved-work'

interface Question {
  title: string
  text: string
  action: string
  zIndex: number
  /**
   * Subscribes to the request and returns the function that ends the subscription, which the
   * effect passes to React as its cleanup.
   */
  onAsked: (ask: () => void) => () => void
  confirm: () => void
  cancel: () => void
}

const quit: Question = {
  title: 'Quit Ivra?',
  text: 'This will close all windows.',
  action: 'Quit',
  // Above everything, the question below included.
  zIndex: 100_000,
  onAsked: (ask) => WindowBridge.onQuitConfirm(ask),
  confirm: () => WindowBridge.confirmQuit(),
  cancel: () => WindowBridge.cancelQuit(),
}

const closeWindow: Question = {
  title: 'Close window',
  text: 'Are you sure you want to close this window?',
  action: 'Close Window',
  zIndex: 500,
  onAsked: (ask) => WindowBridge.onCloseWindowConfirm(ask),
  confirm: () => WindowBridge.confirmCloseWindow(),
  cancel: () => WindowBridge.cancelCloseWindow(),
}

/** Answer the main process, which holds a quit or a close back until then. Every window needs them at all times. */
export function ClosingModals() {
  return (
    <Modal.Stack>
      <ClosingModal question={closeWindow} />
      <ClosingModal question={quit} />
    </Modal.Stack>
  )
}

function ClosingModal({ question }: { question: Question }) {
  const [opened, setOpened] = useState(false)
  // Inside a stack, the modal's own return of the focus does not work.
  useFocusReturn({ opened })
  // Decides which button gets the focus: Cancel when this window has unsaved work, otherwise the
  // confirming one. The buttons use `|| undefined` because React writes a false data attribute out
  // as text, so the attribute would still be present.
  const losesWork = useUnsavedWork(({ warning }) => warning !== undefined)
  // The questions are module constants, so a new render does not subscribe again.
  useEffect(() => question.onAsked(() => setOpened(true)), [question])

  // Also serves as `onClose`, so dismissing the dialog without a button sends an answer too and
  // does not leave the main process waiting.
  function cancel() {
    setOpened(false)
    question.cancel()
  }

  function confirm() {
    setOpened(false)
    question.confirm()
  }

  return (
    <Modal
      opened={opened}
      stackId={question.title}
      onClose={cancel}
      title={question.title}
      size="sm"
      zIndex={question.zIndex}
      withCloseButton={false}
      returnFocus={false}
    >
      <Stack gap="md">
        <Text>{question.text}</Text>
        <UnsavedWorkWarning ofAllWindows={question === quit} />
      </Stack>
      <Group justify="flex-end" gap="sm" mt="lg">
        <Button variant="default" onClick={cancel} data-autofocus={losesWork || undefined}>
          Cancel
        </Button>
        <Button color="red" onClick={confirm} data-autofocus={!losesWork || undefined}>
          {question.action}
        </Button>
      </Group>
    </Modal>
  )
}
