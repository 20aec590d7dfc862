import { Button, Group, Modal, Stack, Text } from '@mantine/core'
import {
  closeStopSession,
  handleStopSessionConfirm,
  type StopSessionConfig,
  useSessionDialogs,
} from '@ui/session/dialogs'
import { useLastValue } from '@ui/shell'
import { useState } from 'react'

export function StopSessionModal() {
  const current = useSessionDialogs(({ stopSession }) => stopSession)
  const config = useLastValue(current)
  return (
    <Modal opened={!!current} onClose={closeStopSession} title={config && titleOf(config)} size="sm">
      {config?.outcome ? (
        <>
          <Text>
            <strong>{config.issueTitle}</strong> is now {'assignee' in config.outcome && 'assigned to '}
            <strong>{'assignee' in config.outcome ? config.outcome.assignee : config.outcome.currentStatus}</strong>{' '}
            (changed outside this session). It's been left unchanged.
          </Text>
          <Group justify="flex-end" mt="lg">
            <Button variant="default" onClick={closeStopSession} autoFocus>
              Close
            </Button>
          </Group>
        </>
      ) : (
        config && <Targets config={config} />
      )}
    </Modal>
  )
}

function titleOf({ outcome, hasActiveSession, role, issueTitle }: StopSessionConfig): string {
  if (outcome || !hasActiveSession) return issueTitle
  return role === 'reviewer' ? 'Stop review?' : 'Stop work?'
}

function Targets({ config: { issueTitle, hasActiveSession, targetStatuses } }: { config: StopSessionConfig }) {
  const [chosen, setChosen] = useState<string>()

  async function confirm(status: string) {
    setChosen(status)
    await handleStopSessionConfirm(status).finally(() => setChosen(undefined))
  }

  function labelOf(status: string): string {
    if (hasActiveSession) return `Stop (Move to ${status})`
    return targetStatuses.length === 1 ? 'Reset' : `Move to ${status}`
  }

  return (
    <Stack gap="xs">
      <Text mb="xs" fw={hasActiveSession ? 600 : undefined}>
        {hasActiveSession
          ? issueTitle
          : "No agent's working on this. Reset it so an agent can pick it up, or leave it if you're writing the code yourself."}
      </Text>
      {targetStatuses.map(({ name }, index) => (
        <Button
          key={name}
          fullWidth
          color={hasActiveSession ? 'red' : undefined}
          loading={chosen === name}
          disabled={chosen !== undefined && chosen !== name}
          data-autofocus={index === 0 || undefined}
          onClick={() => void confirm(name)}
        >
          {labelOf(name)}
        </Button>
      ))}
      <Button fullWidth variant="default" onClick={closeStopSession}>
        Cancel
      </Button>
    </Stack>
  )
}
