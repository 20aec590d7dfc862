import { Button, Code, Group, Modal, Stack, Text } from '@mantine/core'
import { CircleAlert } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { onGlobalError } from './error-reporting'
import styles from './errors.module.css'

/** An error that keeps coming back must not keep the user from working. */
const GLOBAL_ERROR_REOPEN_GUARD_MS = 1000

export function GlobalErrorModal() {
  const [message, setMessage] = useState<string | null>(null)
  const dismissedAt = useRef(0)

  useEffect(
    () =>
      onGlobalError((latest) => {
        if (Date.now() - dismissedAt.current < GLOBAL_ERROR_REOPEN_GUARD_MS) return
        setMessage((shown) => shown ?? latest)
      }),
    [],
  )

  function dismiss() {
    dismissedAt.current = Date.now()
    setMessage(null)
  }

  return (
    <Modal
      opened={message !== null}
      onClose={dismiss}
      size="sm"
      withCloseButton={false}
      transitionProps={{ duration: 0 }}
    >
      <Stack align="center" gap="md" ta="center">
        <CircleAlert size={85} strokeWidth={1} color="var(--mantine-color-error)" aria-hidden />
        {/* Unlike any other heading, it also names the dialog. */}
        <Modal.Title fz="h2">Something went wrong</Modal.Title>
        <Text c="dimmed">An unexpected error occurred. The details have been logged.</Text>
        <Code block className={styles.message} mah={80}>
          {message}
        </Code>
        <Group gap="sm" grow w="100%">
          <Button variant="default" onClick={dismiss} data-autofocus>
            Dismiss
          </Button>
          <Button
            onClick={() => {
              dismiss()
              void WindowBridge.openConsole()
            }}
          >
            Open Console
          </Button>
        </Group>
      </Stack>
    </Modal>
  )
}
