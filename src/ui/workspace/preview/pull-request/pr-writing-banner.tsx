import { Button, Loader, Text } from '@mantine/core'
import type { AgentTab } from '@ui/project'
import { useTabViewStore } from '@ui/session/conversation'
import { interruptSession } from '@ui/session/launch'
import { useState } from 'react'
import { ConfirmModal } from '../../dialogs/confirm-modal'
import styles from './pull-request.module.css'

/** Shown while the agent writes the description, with a way to stop it. */
export function PrWritingBanner({ tab, hasRemotes }: { tab: AgentTab; hasRemotes: boolean }) {
  const [isAsking, setIsAsking] = useState(false)
  function stop() {
    interruptSession(tab.id)
    useTabViewStore.getState().setPrWriting(tab.id, false)
  }
  return (
    <div className={styles.writing} role="status">
      <Loader size={13} color="blue" />
      <span>Agent is writing pull request description…</span>
      <Button variant="default" size="compact-sm" onClick={() => setIsAsking(true)}>
        Cancel
      </Button>
      <ConfirmModal
        opened={isAsking}
        title={`Stop ${tab.pullRequest ? 'updating' : 'creating'} pull request?`}
        action="Stop"
        cancelLabel="Keep going"
        onConfirm={stop}
        onCancel={() => setIsAsking(false)}
      >
        <Text>
          This stops the agent. Any work it has already completed —{' '}
          {hasRemotes ? 'file edits, commits, or pushed branches' : 'file edits or commits'} — will remain.
        </Text>
      </ConfirmModal>
    </div>
  )
}
