import { Button, Group, Popover, Stack, Text } from '@mantine/core'
import { notifications } from '@mantine/notifications'
import { errorMessageOf } from '@shared/error-message'
import type { SandboxStatus } from '@shared/sandboxes'
import { ChevronDown } from 'lucide-react'
import { useEffect, useState } from 'react'
import styles from './sandbox-status-badge.module.css'
import { followSandboxStatus, formatUptime, useSandboxStatusStore } from './sandbox-status-store'

const SANDBOX_STATUS_LABELS: Record<SandboxStatus, string> = {
  stopped: 'Stopped',
  starting: 'Starting',
  running: 'Running',
  stopping: 'Stopping',
  degraded: 'Degraded',
}

export function SandboxStatusBadge({ sandboxName }: { sandboxName: string }) {
  const [opened, setOpened] = useState(false)
  const state = useSandboxStatusStore(({ sandboxes }) => sandboxes.get(sandboxName))
  useEffect(() => followSandboxStatus(sandboxName), [sandboxName])
  if (!state) return null

  const { status, lastError, holderPid, startedAt } = state
  const label = SANDBOX_STATUS_LABELS[status]
  const error = status === 'degraded' ? lastError : undefined
  const closeAnd = (action: (sandboxName: string) => unknown) => () => {
    setOpened(false)
    action(sandboxName)
  }
  return (
    <Popover opened={opened} onChange={setOpened} position="bottom-start" width={260} trapFocus returnFocus>
      <Popover.Target>
        <button
          type="button"
          className={styles.badge}
          data-status={status}
          title={error ? `${error}\n\nOpen View → Console for full error` : `Sandbox ${label}`}
          onClick={() => setOpened(!opened)}
        >
          <i className={styles.dot} />
          <span className={error ? styles.error : undefined}>{error || label}</span>
          <ChevronDown size={12} />
        </button>
      </Popover.Target>
      <Popover.Dropdown>
        <Stack gap={4}>
          <Text fw={600}>Sandbox {label}</Text>
          {holderPid !== undefined && <Text c="dimmed">Holder PID: {holderPid}</Text>}
          {(status === 'running' || status === 'degraded') && (
            <Text c="dimmed">Uptime: {formatUptime(startedAt, Date.now())}</Text>
          )}
          {lastError && <Text className={styles.lastError}>{lastError}</Text>}
          <Group gap="xs" mt="xs">
            {status === 'degraded' && (
              <Button size="xs" data-autofocus onClick={closeAnd(WindowBridge.sandbox.restart)}>
                Restart
              </Button>
            )}
            <Button size="xs" variant="default" onClick={closeAnd(checkHealth)}>
              Check Health
            </Button>
          </Group>
        </Stack>
      </Popover.Dropdown>
    </Popover>
  )
}

async function checkHealth(sandboxName: string): Promise<void> {
  const { healthy, error } = await WindowBridge.sandbox
    .checkHealth(sandboxName)
    .catch((failure) => ({ healthy: false, error: errorMessageOf(failure) }))
  const notice = healthy
    ? { color: 'green', title: 'Health check passed', message: `Sandbox "${sandboxName}" is healthy`, autoClose: 3000 }
    : { color: 'red', title: 'Health check failed', message: error || 'Unknown error', autoClose: 5000 }
  notifications.show({ ...notice, position: 'bottom-right' })
}
