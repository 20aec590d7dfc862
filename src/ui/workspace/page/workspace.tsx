import type { Repository } from '@shared/schema/havrindel/v1/repository_window_pb'
import { useReadinessStore } from '@ui/project'
import { selectActiveTab, useTabs, useViewStore } from '@ui/session/tabs'
import { SetupCommitBanner, useIvraCapabilitiesStore } from '@ui/shell'
import { memo } from 'react'
import { useIsActivityFeedShown } from '../actions/activity-feed'
import { ActivitySidebar } from '../activity'
import { ViewHeader } from '../header/view-header'
import { WorkspacePanes } from '../panes/workspace-panes'
import { ProgramsBanner } from '../programs/programs-banner'
import { Sidebar } from '../sidebar/sidebar'
import { ProductTour } from '../tour/product-tour'
import { MissingWorkflowBanner } from './missing-workflow-banner'
import { SilentFolderBanner } from './silent-folder-banner'
import styles from './workspace.module.css'

/** The window of an open project: the sidebar, the chosen view or tab, and the activity feed. */
export const Workspace = memo(function Workspace({ repo }: { repo: Repository }) {
  // Not the level, which also drops when the agent program or git is missing: the project's tabs are still there.
  const isSetUp = useIvraCapabilitiesStore(({ steps }) => steps.some(({ id, completed }) => id === 'team' && completed))
  // A mistake in the workflow file must not lock the user out of running agents.
  const hasInvalidWorkflow = useReadinessStore(({ workflowValidationErrors }) => workflowValidationErrors !== null)
  const isSetupMode = useTabs((state) => selectActiveTab(state)?.command === 'setup') && !isSetUp
  const isOnChecklist = useViewStore(({ activeView }) => activeView === 'tasks')
  const isOnTab = useTabs((state) => state.activeTabId !== '')
  // Until the project is set up, only the checklist or the tab that works on it is offered.
  const isCovered = !isSetUp && !hasInvalidWorkflow && (isOnChecklist || isOnTab)
  const showsActivity = useIsActivityFeedShown() && !isSetupMode && !isCovered
  return (
    <div className={styles.workspace} data-setup-mode={isSetupMode || undefined}>
      {!isSetupMode && <Sidebar isCovered={isCovered} />}
      <div className={styles.content}>
        <div className={styles.column}>
          <ViewHeader repo={repo} isSetupMode={isSetupMode} />
          <SilentFolderBanner directoryPath={repo.directoryPath} />
          <ProgramsBanner />
          <SetupCommitBanner />
          <MissingWorkflowBanner directoryPath={repo.directoryPath} />
          <WorkspacePanes />
        </div>
        {showsActivity && <ActivitySidebar />}
      </div>
      <ProductTour />
    </div>
  )
})
