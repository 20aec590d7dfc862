import { RuntimeTarget, TabType } from '@shared/schema/havrindel/v1/repository_window_pb'
import { type AgentTab, useSettingsStore } from '@ui/project'
import { handleStopSession, useSessionDialogs } from '@ui/session/dialogs'
import {
  handleCreateSubtab,
  handleRequestDeleteSubtab,
  isGitEligibleTab,
  isPersistentTab,
  isPreparing,
  useTabs,
} from '@ui/session/tabs'
import { IconButton } from '@ui/shell'
import { SquareTerminal, X } from 'lucide-react'
import { closeTab } from '../actions/close-tabs'
import { IdeButtons } from '../ide/ide-buttons'
import { RunConfigLauncher } from '../run-configs/run-config-launcher'
import { hasLiveSession } from '../tasks/card-texts'
import { PreviewButtons } from './preview-buttons'
import styles from './view-header.module.css'

/** The controls of the active tab, or of its active sub-tab. */
export function SessionControlBar({ tab }: { tab: AgentTab }) {
  const subtab = useTabs(({ activeSubtabId }) => tab.subtabs.find(({ id }) => id === activeSubtabId))
  const isSandboxed = useSettingsStore(({ repo }) => repo?.runtimeTarget === RuntimeTarget.DOCKER_SANDBOX)
  const isLive = hasLiveSession(tab)
  if (!subtab && (tab.type !== TabType.WORKTREE || (isPersistentTab(tab) && !isLive))) return null

  const disabled = (isPreparing(tab) && !subtab) || (isSandboxed && !isLive)
  return (
    <>
      {isGitEligibleTab(tab.id) && (
        <>
          <IdeButtons worktreePath={tab.worktreePath} disabled={disabled} />
          <IconButton
            icon={SquareTerminal}
            label="Open a shell in this worktree"
            size="md"
            disabled={disabled}
            onClick={() => void handleCreateSubtab(tab.id)}
          />
          <RunConfigLauncher parentTabId={tab.id} tooltip="Run app in this worktree" disabled={disabled} />
        </>
      )}
      <i className={styles.divider} />
      <PreviewButtons tab={tab} />
      <i className={styles.divider} />
      <IconButton
        icon={X}
        label="Close session"
        size="md"
        onClick={() => (subtab ? handleRequestDeleteSubtab(subtab) : closeSession(tab))}
      />
    </>
  )
}

function closeSession(tab: AgentTab): void {
  if (!isPersistentTab(tab)) closeTab(tab)
  else if (tab.dispatchedIssueNumber) handleStopSession(tab)
  else useSessionDialogs.setState({ endSessionConfirmOpen: true })
}
