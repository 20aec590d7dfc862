import { CapabilityLevel } from '@shared/schema/havrindel/v1/capability_pb'
import {
  fetchBoardItems,
  followBoardEvents,
  followGitStatus,
  followProjectPrograms,
  useBoardStore,
  useRepositoryReadiness,
} from '@ui/project'
import { useSessionManager } from '@ui/session'
import { isPersistentTab, refreshTabs, selectActiveTab, setActiveView, useTabs } from '@ui/session/tabs'
import { type AddProjectScreen, tellUnfinishedSetup, useIvraCapabilitiesStore } from '@ui/shell'
import { useEffect, useEffectEvent, useState } from 'react'
import { useParams } from 'react-router'
import { toggleActivityFeed } from '../actions/activity-feed'
import { followAutoHumanReviews } from '../actions/auto-human-reviews'
import { followCloseShortcut } from '../actions/close-shortcut'
import { ReadinessModals } from '../dialogs/readiness-modals'
import { followPrFlows } from '../preview/flow/pr-flows'
import { ProjectSettingsModal } from '../project-settings/project-settings-modal'
import { followProductTour } from '../tour/product-tour'
import { followConnection } from './follow-connection'
import { followSkippedChecks } from './follow-skipped-checks'
import { Overlays } from './overlays'
import { gateOf, ProjectGate } from './project-gate'
import { useTrackerPreference } from './use-tracker-preference'
import { Workspace } from './workspace'

const LAUNCH_FADE_MS = 150

/** Listeners that run as long as the page. Each returns the function that stops it. */
const followers: (() => () => void)[] = [
  followBoardEvents,
  followConnection,
  followGitStatus,
  followSkippedChecks,
  followCloseShortcut,
  followAutoHumanReviews,
  followProductTour,
  () => WindowBridge.onToggleDemoSidebar(toggleActivityFeed),
]

/** A project's window, from the first step of opening the project on. */
export function ProjectPage({ AddProjectScreen }: { AddProjectScreen: AddProjectScreen }) {
  const { id = '' } = useParams()
  const project = useRepositoryReadiness(id, refreshTabs)
  const { repo, readiness } = project
  // Without its repository a project can have no worktrees, so its tabs are not loaded.
  const hasRepository = Boolean(repo?.directoryExists && repo.isGitRepository)
  useSessionManager(hasRepository ? repo : null)
  useEffect(followPage, [])
  useBoardFetch(readiness.needsTrackerCredential)

  const level = useIvraCapabilitiesStore(({ honoredCapabilityLevel }) => honoredCapabilityLevel)
  const areTabsLoading = useTabs((state) => state.loading) && hasRepository
  const isReady = !project.loading && level !== CapabilityLevel.UNSPECIFIED && !areTabsLoading
  const isSettled = useDelayedLatch(isReady, LAUNCH_FADE_MS)
  const gate = gateOf({ project, level, isReady, isSettled })
  useTrackerPreference(!gate)
  const isOpen = !gate
  useEffect(() => (isOpen ? followProjectPrograms(id) : undefined), [isOpen, id])
  useEffect(() => (isOpen ? followPrFlows(id) : undefined), [isOpen, id])
  const directoryPath = repo?.directoryPath
  useEffect(() => {
    if (isOpen && directoryPath) void tellUnfinishedSetup(directoryPath).catch(() => {})
  }, [isOpen, directoryPath])

  // The set-up checklist and the warnings about the configuration are in the board's pane.
  const showSetupProblems = useEffectEvent(() => {
    const hasProblem = !repo?.isReadyToWork || readiness.workflowValidationErrors || readiness.fileErrors.length > 0
    const tab = selectActiveTab(useTabs.getState())
    // The sessions of workers and reviewers are resumed once the workflow can be read, and until then such a tab is empty.
    const isWaiting = tab && isPersistentTab(tab) && !tab.session && !useBoardStore.getState().workflow
    if (hasProblem && (!tab || isWaiting)) setActiveView('tasks')
  })
  useEffect(() => {
    if (isReady) showSetupProblems()
  }, [isReady])

  return (
    <>
      {gate && <ProjectGate gate={gate} project={project} isReady={isReady} AddProjectScreen={AddProjectScreen} />}
      {!gate && repo && <Workspace repo={repo} />}
      {!gate && <ReadinessModals readiness={readiness} vcsUsername={project.vcsUsername} />}
      {repo && <ProjectSettingsModal repositoryName={repo.name} />}
      <Overlays />
    </>
  )
}

function followPage(): () => void {
  const stops = followers.map((follow) => follow())
  return () => {
    for (const stop of stops) stop()
  }
}

/** Fetches the board once the tracker can be reached and earlier sessions are resumed. */
function useBoardFetch(needsTrackerCredential: boolean): void {
  const trackerParams = useBoardStore((board) => board.trackerParams)
  const isResumed = useTabs((state) => state.resumePhaseComplete)
  useEffect(() => {
    if (trackerParams && !needsTrackerCredential && isResumed) void fetchBoardItems()
  }, [trackerParams, needsTrackerCredential, isResumed])
}

/** Turns true once `value` has been true for that long, and stays so. */
function useDelayedLatch(value: boolean, delay: number): boolean {
  const [isSet, setIsSet] = useState(false)
  useEffect(() => {
    if (!value) return
    const timer = setTimeout(() => setIsSet(true), delay)
    return () => clearTimeout(timer)
  }, [value, delay])
  return isSet
}
