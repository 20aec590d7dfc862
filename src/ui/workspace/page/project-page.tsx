import { CapabilityLevel } from '@shared/schema/havrindel/v1/capability_pb'
import { RepositoryWindowService } from '@shared/schema/havrindel/v1/repository_window_pb'
import { fetchBoardItems, followBoardEvents, useBoardStore, useRepositoryReadiness } from '@ui/project'
import { clearAllInflightDispatches, useViewStore } from '@ui/session/tabs'
import { type AddProjectScreen, beforeClosing, callsOf, useIvraCapabilitiesStore } from '@ui/shell'
import { useEffect, useState } from 'react'
import { useParams } from 'react-router'
import { followConnection } from './follow-connection'
import { gateOf, ProjectGate } from './project-gate'
import { Workspace } from './workspace'

const LAUNCH_FADE_MS = 150
const projects = callsOf(RepositoryWindowService)

/** A project's window, from the first step of opening the project on. */
export function ProjectPage({ AddProjectScreen }: { AddProjectScreen: AddProjectScreen }) {
  const { id = '' } = useParams()
  // Asking for the tabs of a project's agents makes those that are missing, each with a worktree of its own.
  const project = useRepositoryReadiness(id, () => projects.listTabs({ repositoryWindowId: id }))
  const level = useIvraCapabilitiesStore(({ honoredCapabilityLevel }) => honoredCapabilityLevel)
  const isReady = !project.loading && level !== CapabilityLevel.UNSPECIFIED
  const isSettled = useDelayedLatch(isReady, LAUNCH_FADE_MS)

  useEffect(followBoardEvents, [])
  useEffect(followConnection, [])
  useEffect(() => beforeClosing(clearAllInflightDispatches), [])
  useEffect(() => WindowBridge.onTabClose(() => WindowBridge.windowControls.close()), [])
  // biome-ignore lint/correctness/useExhaustiveDependencies(id): another project starts on its board.
  useEffect(() => () => useViewStore.setState(useViewStore.getInitialState()), [id])

  const { needsTrackerCredential } = project.readiness
  const trackerParams = useBoardStore((board) => board.trackerParams)
  useEffect(() => {
    if (trackerParams && !needsTrackerCredential) void fetchBoardItems()
  }, [trackerParams, needsTrackerCredential])

  const gate = gateOf({ project, level, isReady, isSettled })
  if (gate) return <ProjectGate gate={gate} project={project} isReady={isReady} AddProjectScreen={AddProjectScreen} />
  return project.repo && <Workspace repo={project.repo} readiness={project.readiness} />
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
