import { Button } from '@mantine/core'
import { CapabilityLevel } from '@shared/schema/havrindel/v1/capability_pb'
import { findTracker, trackerPages } from '@shared/trackers'
import { refreshBoard, useBoardStore, useSettingsStore } from '@ui/project'
import { handleCreateSubtab, useTabs } from '@ui/session/tabs'
import { IconButton, openInBrowser, tellFailure, useIvraCapabilitiesStore } from '@ui/shell'
import { ArrowDownUp, ExternalLink, List, RefreshCw, SquareKanban, SquareTerminal } from 'lucide-react'
import { useState } from 'react'
import { RunConfigLauncher } from '../run-configs/run-config-launcher'
import styles from './tasks-controls.module.css'

type Settings = Parameters<ReturnType<typeof useSettingsStore.getState>['updateGlobalSettings']>[0]

/** The header's buttons for the board. */
export function TasksControls() {
  const isList = useSettingsStore(({ global }) => global?.tasksViewMode === 'list')
  const hasBoard = useIvraCapabilitiesStore((state) => state.honoredCapabilityLevel >= CapabilityLevel.TEAM)
  if (!hasBoard) return null
  return (
    <div className={styles.controls}>
      <RefreshButton />
      <SortButton isList={isList} />
      <ViewModeToggle isList={isList} />
      <TrackerLink />
      <RunControls />
    </div>
  )
}

/** They need an active tab as the parent of their terminals. */
function RunControls() {
  const tabId = useTabs((state) => state.activeTabId)
  if (!tabId) return null
  return (
    <>
      <RunConfigLauncher parentTabId={tabId} tooltip="Run app on main" />
      <IconButton
        icon={SquareTerminal}
        label="Open a shell on main"
        size="md"
        onClick={() => void handleCreateSubtab(tabId)}
      />
    </>
  )
}

function RefreshButton() {
  const tracker = findTracker(useBoardStore(({ trackerParams }) => trackerParams?.provider))?.name
  // Not the store's `loading`: the button would flash at every background fetch.
  const [isLoading, setIsLoading] = useState(false)
  async function refresh() {
    setIsLoading(true)
    await refreshBoard()
    setIsLoading(false)
  }
  const label = tracker ? `Refresh from ${tracker}` : 'Refresh now'
  return (
    <IconButton
      icon={RefreshCw}
      label={label}
      size="md"
      spinning={isLoading}
      // A disabled button would lose the focus each time.
      aria-disabled={isLoading}
      onClick={() => !isLoading && void refresh()}
    />
  )
}

function SortButton({ isList }: { isList: boolean }) {
  const isOn = useSettingsStore(({ global }) => global?.tasksSortByPriority ?? false)
  const order = isOn ? 'Ready for Review first' : 'To Do first'
  return (
    <IconButton
      icon={ArrowDownUp}
      label={isList ? order : "Board view can't be sorted"}
      size="md"
      className={styles.sort}
      data-on={isOn || undefined}
      aria-label={isOn ? 'Disable sort by priority' : 'Sort by priority'}
      disabled={!isList}
      onClick={() => change({ tasksSortByPriority: !isOn })}
    />
  )
}

function ViewModeToggle({ isList }: { isList: boolean }) {
  return (
    <fieldset className={styles.modes} aria-label="View">
      <button
        type="button"
        aria-label="Board view"
        title="Board view"
        aria-pressed={!isList}
        onClick={() => change({ tasksViewMode: 'board' })}
      >
        <SquareKanban size={15} />
      </button>
      <button
        type="button"
        aria-label="List view"
        title="List view"
        aria-pressed={isList}
        onClick={() => change({ tasksViewMode: 'list' })}
      >
        <List size={15} />
      </button>
    </fieldset>
  )
}

function TrackerLink() {
  const params = useBoardStore(({ trackerParams }) => trackerParams)
  const tracker = findTracker(params?.provider)?.name
  if (!params || !tracker) return null
  const url = trackerPages(params)?.board
  if (!url) {
    return (
      <span className={styles.tracker} title="Use project settings to connect to GitHub, Jira, or Linear.">
        {tracker}
      </span>
    )
  }
  return (
    <Button
      variant="subtle"
      color="gray"
      className={styles.tracker}
      title={`Open ${tracker} board`}
      rightSection={<ExternalLink size={13} />}
      onClick={() => openInBrowser(url)}
    >
      {tracker}
    </Button>
  )
}

function change(settings: Settings): void {
  const saving = useSettingsStore.getState().updateGlobalSettings(settings)
  saving.catch(tellFailure('The view could not be changed'))
}
