import { Button, Checkbox, Group, Modal, Text } from '@mantine/core'
import type { AgentTab } from '@ui/project'
import { isPersistentTab } from '@ui/session/tabs'
import { createStore } from '@ui/shell'
import { useState } from 'react'
import { useReturnedFocus } from '../return-focus'

interface Gate {
  pending?: { tabId: string; label: string; action(): void }
  /** The tabs on which the user does not want to be asked again. */
  unasked: ReadonlySet<string>
}

const useGate = createStore<Gate>(() => ({ unasked: new Set() }))

/** Runs the action; on a worker's or reviewer's tab, whose task normally does these things, it asks first. */
export function requestAgentConfirm(tab: AgentTab, action: () => void, label: string): void {
  if (!isPersistentTab(tab) || useGate.getState().unasked.has(tab.id)) action()
  else useGate.setState({ pending: { tabId: tab.id, label, action } })
}

export function AgentRoleConfirmModal({ tabId }: { tabId: string }) {
  const pending = useGate((gate) => gate.pending)
  return pending?.tabId === tabId && <Question {...pending} />
}

function Question({ tabId, label, action }: NonNullable<Gate['pending']>) {
  const [isLastTime, setIsLastTime] = useState(false)
  useReturnedFocus()
  const close = () => useGate.setState({ pending: undefined })
  function confirm() {
    if (isLastTime) useGate.setState(({ unasked }) => ({ unasked: new Set(unasked).add(tabId) }))
    close()
    action()
  }
  return (
    <Modal opened title={`Override agent for ${label}?`} onClose={close}>
      <Text>
        The active task normally drives this control. Clicking through is a manual override — continue only if you want
        to take the action yourself.
      </Text>
      <Checkbox
        mt="md"
        label="Don't ask again for this tab"
        checked={isLastTime}
        onChange={(event) => setIsLastTime(event.currentTarget.checked)}
      />
      <Group justify="flex-end" gap="sm" mt="lg">
        <Button variant="default" data-autofocus onClick={close}>
          Cancel
        </Button>
        <Button onClick={confirm}>{label}</Button>
      </Group>
    </Modal>
  )
}
