import type { Repository } from '@shared/schema/havrindel/v1/repository_window_pb'
import { useEffect, useEffectEvent } from 'react'
import { followActivity, useAgentTabsStore } from './activity'
import { followConversations } from './conversation'
import { followDispatcher } from './dispatch'
import { followNavigation, followWatchedWorktrees, loadTabs, useTabDialogs, useTabs, useViewStore } from './tabs'

/** Everything that listens while a project's window is open. Each returns its stop; they start in this order. */
const followers: (() => () => void)[] = [
  followNavigation,
  followWatchedWorktrees,
  followConversations,
  followActivity,
  followDispatcher,
]

/** The stores that hold one project's state, which are reset when the window leaves it. */
const stores: { getInitialState(): unknown; setState(state: never, replace: true): void }[] = [
  useTabs,
  useViewStore,
  useTabDialogs,
  useAgentTabsStore,
]

type Project = Pick<Repository, 'id' | 'directoryPath' | 'vcsUsername' | 'activeTabId'>

/** Loads the project's tabs and starts all listeners. */
export function followProject({ id, directoryPath, vcsUsername, activeTabId }: Project): () => void {
  useTabs.setState({ projectId: id, directoryPath, vcsUsername })
  const stops = followers.map((follow) => follow())
  void loadTabs(activeTabId)
  return () => {
    for (const stop of stops) stop()
    for (const store of stores) store.setState(store.getInitialState() as never, true)
  }
}

/** Runs the session client for the window's project; pass null until that is loaded. */
export function useSessionManager(project: Project | null): void {
  const { id, directoryPath = '', vcsUsername = '' } = project ?? {}
  const follow = useEffectEvent(() => (project ? followProject(project) : undefined))
  // biome-ignore lint/correctness/useExhaustiveDependencies(id): a newer record of the same project restarts nothing.
  useEffect(() => follow(), [id])
  useEffect(() => useTabs.setState({ directoryPath, vcsUsername }), [directoryPath, vcsUsername])
}
