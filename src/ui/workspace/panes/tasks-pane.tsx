/*
 * Connects the board to the stores and actions of the workspace. Tabs, the selected issue,
 * validation errors and the capability level flow from the stores into the dashboard, and its
 * callbacks go straight to actions. A notice above it tells of tracker errors and keeps its own
 * subscriptions, apart from the dashboard's.
 */
import { Button } from '@mantine/core'
import { CapabilityLevel } from '@shared/schema/havrindel/v1/capability_pb'
import { refreshBoard, useBoardStore, useReadinessStore, useSettledBoardError } from '@ui/project'
import { handleOpenTrackerSettings, handleResetOrphan, handleStopSession } from '@ui/session/dialogs'
import { unqueueIssue } from '@ui/session/dispatch'
import { handleTabClick, requestNewAgent, selectIssue, useTabs, useViewStore } from '@ui/session/tabs'
import { Banner, useIvraCapabilitiesStore } from '@ui/shell'
import { useEffect, useState } from 'react'
import { createOnDemandTab } from '../actions/agent-tabs'
import { closeTab } from '../actions/close-tabs'
import { handleOpenIssueInTracker, showIssue, startIssue } from '../actions/issues'
import { launchHumanReview } from '../actions/launch-command'
import { SetupChecklist } from '../setup/setup-checklist'
import { Dashboard } from '../tasks/dashboard'
import styles from './tasks-pane.module.css'

export function TasksPane() {
  const tabs = useTabs((state) => state.tabs)
  const launching = useTabs((state) => state.launching)
  const selectedIssue = useViewStore((state) => state.selectedIssue)
  // Null stands for no warning, and the dashboard then gets an empty list. Dismissing the warning
  // writes null into the shared store, so every other reader of this field sees the change too,
  // among them `Workspace`, which uses it to decide what it covers.
  const validationErrors = useReadinessStore((state) => state.workflowValidationErrors)
  const level = useIvraCapabilitiesStore((state) => state.honoredCapabilityLevel)

  // An agent may have set the project up while its tab was shown.
  const showsChecklist = useViewStore((state) => state.activeView === 'tasks') && level < CapabilityLevel.TEAM
  // The pane stays mounted while other views are shown, so a check on mount alone would run just
  // once. This one runs each time the flag turns true, as on coming back to the board with a level
  // below `TEAM`. When the refreshed level reaches `TEAM`, the flag turns false and the effect
  // does nothing.
  useEffect(() => {
    if (showsChecklist) void useIvraCapabilitiesStore.getState().refreshCapabilityLevel()
  }, [showsChecklist])

  return (
    <div className={styles.pane}>
      <TrackerFailure />
      <div className={styles.dashboard}>
        <Dashboard
          capabilityLevel={level}
          setup={<SetupChecklist />}
          workflowValidationErrors={validationErrors ?? []}
          onDismissValidationWarning={() => useReadinessStore.setState({ workflowValidationErrors: null })}
          tabs={tabs}
          launchingTabIds={launching}
          selectedIssue={selectedIssue}
          onSelectedIssueChange={selectIssue}
          onViewEpic={(epic) => showIssue(Number(epic))}
          onOpenIssueInTracker={handleOpenIssueInTracker}
          onTabClick={handleTabClick}
          onDispatchIssue={startIssue}
          onUnqueueIssue={unqueueIssue}
          onLaunchHumanReview={launchHumanReview}
          onResetOrphan={handleResetOrphan}
          onStopSession={handleStopSession}
          onCloseAdminTab={closeTab}
          onCreateTab={createOnDemandTab}
          onNewAgent={requestNewAgent}
        />
      </div>
    </div>
  )
}

/** Says why the board is not up to date. */
function TrackerFailure() {
  const error = useSettledBoardError()
  const isLoading = useBoardStore((board) => board.loading)
  // Changes only the button's label; the click calls the same handler either way.
  const hasPerRepoToken = useReadinessStore((state) => state.hasPerRepoToken)
  const [isDismissed, setIsDismissed] = useState(false)
  // Brings the notice back when a different error arrives, or when the same one returns after the
  // error was cleared.
  useEffect(() => {
    if (error) setIsDismissed(false)
  }, [error])
  // Stands after the hooks, because React needs the same hooks to run in every render.
  if (!error || isDismissed) return null
  return (
    <Banner
      className={styles.failure}
      tone="danger"
      title="Issue tracker connection failed"
      onDismiss={() => setIsDismissed(true)}
      actions={
        <>
          <Button size="compact-sm" variant="default" onClick={() => handleOpenTrackerSettings()}>
            {hasPerRepoToken ? 'Project Settings' : 'Open Settings'}
          </Button>
          <Button size="compact-sm" variant="default" loading={isLoading} onClick={() => void refreshBoard()}>
            Retry
          </Button>
        </>
      }
    >
      <p>{error}</p>
    </Banner>
  )
}
