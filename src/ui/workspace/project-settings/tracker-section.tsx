import { Button, Code, Group, Modal, Select, Text } from '@mantine/core'
import { isRemoteTracker } from '@shared/trackers'
import { useBoardStore } from '@ui/project'
import { ACCOUNT_NAMES, type AccountProvider } from '@ui/settings'
import { useLastValue } from '@ui/shell'
import { Check } from 'lucide-react'
import { useState } from 'react'
import { connectTracker } from '../actions/connect-tracker'
import styles from './project-settings.module.css'

interface Props {
  /** The providers that have an account, for all projects or for this one. */
  connected: AccountProvider[]
  onLaunch(): void
  /** The confirmation opens or closes. */
  onConfirming(isConfirming: boolean): void
}

/** Shows the project's tracker, and hands a change of it to an agent. */
export function TrackerSection({ connected, onLaunch, onConfirming }: Props) {
  const current = useBoardStore(({ workflow }) => workflow?.tracker?.provider || 'github')
  const dispatchLabel = useBoardStore(({ trackerParams }) => trackerParams?.label)
  const [waiting, setWaiting] = useState<string | null>(null)
  const asked = useLastValue(waiting)
  const isLocal = current === 'local'
  const candidates = connected.filter(isRemoteTracker).filter((provider) => provider !== current)

  function ask(tracker: string | null) {
    setWaiting(tracker)
    onConfirming(tracker !== null)
  }
  function launch(tracker: string) {
    ask(null)
    onLaunch()
    void connectTracker(tracker)
  }
  const choose = isLocal ? launch : ask

  function choice() {
    if (!connected.includes('github') && !connected.includes('gitlab')) {
      return <Button disabled>SCM connection required</Button>
    }
    if (candidates.length === 0) return null
    if (candidates.join() === 'github') return <Button onClick={() => choose('github')}>Use GitHub for issues</Button>
    return (
      <Select
        aria-label="Tracker"
        placeholder={isLocal ? 'Select a tracker...' : 'Change tracker...'}
        data={candidates.map((value) => ({ value, label: ACCOUNT_NAMES[value] }))}
        value={null}
        onChange={(tracker) => tracker && choose(tracker)}
      />
    )
  }

  return (
    <section aria-label="Issue Tracker">
      <Group justify="space-between">
        <h3>Issue Tracker</h3>
        {!isLocal && (
          <span className={styles.status}>
            <Check size={14} aria-hidden />
            {ACCOUNT_NAMES[current as AccountProvider] ?? current}
          </span>
        )}
      </Group>
      {isLocal && (
        <Text c="dimmed">
          Connect a tracker and Ivra can work on issues you're assigned in Jira, Linear, or GitHub. Just add the{' '}
          <Code>{dispatchLabel}</Code> label.
        </Text>
      )}
      {choice()}
      <Modal
        opened={waiting !== null}
        onClose={() => ask(null)}
        title={`Connect to ${ACCOUNT_NAMES[asked as AccountProvider]}?`}
        size="sm"
      >
        <Text>This will replace your current tracker configuration.</Text>
        <Group justify="flex-end" gap="sm" mt="lg">
          <Button variant="default" data-autofocus onClick={() => ask(null)}>
            Cancel
          </Button>
          <Button onClick={() => waiting && launch(waiting)}>Switch</Button>
        </Group>
      </Modal>
    </section>
  )
}
