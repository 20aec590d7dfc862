/*
 * Shows the board of issues below a notice about a failed tracker connection. The selected issue
 * is read from the view store and written back through `selectIssue`, while validation errors come
 * in with `readiness`. The notice subscribes to the board's error by itself, so a new error does
 * not render the dashboard again.
 */
import { Alert, Button } from '@mantine/core'
import { type AgentTab, type RepositoryReadiness, refreshBoard, useBoardStore } from '@ui/project'
import { selectIssue, useViewStore } from '@ui/session/tabs'
import { TriangleAlert } from 'lucide-react'
import { useEffect, useState } from 'react'
import { Dashboard } from '../tasks/dashboard'
import styles from './tasks-pane.module.css'

/**
 * Kept outside the component so that each render passes the same array; a literal in the markup
 * would be a new prop value every time.
 */
const NO_TABS: AgentTab[] = []

export function TasksPane({ readiness }: { readiness: RepositoryReadiness }) {
  const selectedIssue = useViewStore((state) => state.selectedIssue)
  return (
    <div className={styles.pane}>
      <TrackerFailure />
      <div className={styles.dashboard}>
        <Dashboard
          tabs={NO_TABS}
          selectedIssue={selectedIssue}
          onSelectedIssueChange={selectIssue}
          onOpenIssueInTracker={openInTracker}
          workflowValidationErrors={readiness.workflowValidationErrors ?? undefined}
        />
      </div>
    </div>
  )
}

/**
 * Reads the store at the moment of the click, without a subscription. An issue that has no URL
 * opens nothing.
 */
function openInTracker(issueNumber: number): void {
  const url = useBoardStore.getState().getIssueUrl(issueNumber)
  if (url) void WindowBridge.openExternal(url)
}

/** Says why the board is not up to date. */
function TrackerFailure() {
  const error = useBoardStore((board) => board.error)
  const [isDismissed, setIsDismissed] = useState(false)
  // A dismissal lasts until the error changes to another non-empty value.
  useEffect(() => {
    if (error) setIsDismissed(false)
  }, [error])
  if (!error || isDismissed) return null
  return (
    <Alert
      className={styles.failure}
      color="red"
      title="Issue tracker connection failed"
      icon={<TriangleAlert size={16} />}
      withCloseButton
      closeButtonLabel="Dismiss"
      onClose={() => setIsDismissed(true)}
    >
      <p>{error}</p>
      <Button size="xs" variant="default" onClick={() => void refreshBoard()}>
        Retry
      </Button>
    </Alert>
  )
}
