import type { DatabaseConnection } from '@main/core/database/connection'
import { listRemotes } from '@main/core/git/remotes'
import { logger } from '@main/core/logging/logger'
import type { WindowEndpoint } from '@main/core/window-bridge/window-endpoint'
import type { ShellWindow } from '@main/desktop/shell'
import type { ProjectSandboxes } from '../project-sandboxes'
import { findProject } from '../records/repository-record'
import type { TabProcesses } from '../tabs/tab-processes'
import { watchWorkflow } from '../workflow'

/** The agents, status watchers and sandboxes of a project, which end when its window closes. */
export interface ProjectResources {
  processes: Pick<TabProcesses, 'endOfProject'>
  worktrees: {
    setWindowRepoPath(projectId: string, directory: string): void
    deleteWindowRepoPath(projectId: string): void
    getOrCreateWatcher(directory: string, worktreePaths: string[], hasRemotes: boolean): unknown
    releaseWatcher(directory: string): void
  }
  sandboxes: Pick<ProjectSandboxes, 'acquireForWindow' | 'releaseForWindow'>
}

interface Needs {
  endpoint: Pick<WindowEndpoint, 'push'>
  connection: DatabaseConnection
  resources: ProjectResources
}

/**
 * Starts what the window of a project needs. All of it ends when the window has closed. Call the returned function when
 * the project may have got another directory.
 */
export function startProjectResources(window: ShellWindow, projectId: string, needs: Needs): () => void {
  const { connection, resources } = needs
  let watched: string | undefined
  function watchDirectory(): void {
    const directory = connection.isOpen() ? findProject(connection, projectId)?.directory_path : undefined
    if (!directory || directory === watched) return
    watched = directory
    watchWorktrees(window, projectId, directory, needs).catch((error) =>
      logger.warn('git', 'watcher-init', `Failed to start git watcher for window ${projectId}: ${error.message}`),
    )
  }

  window.on('closed', () => {
    // A window can also close unasked, as when the browser crashes.
    if (connection.isOpen()) void resources.processes.endOfProject(projectId)
    // Also for a project that got its sandbox only after the window had opened.
    void resources.sandboxes.releaseForWindow(projectId)
  })

  if (!connection.isOpen()) {
    logger.debug('git', 'watcher-init', `No DB connection — skipping watcher for window ${projectId}`)
    return watchDirectory
  }
  watchDirectory()
  const project = findProject(connection, projectId)
  if (project) void resources.sandboxes.acquireForWindow(project)
  return watchDirectory
}

async function watchWorktrees(window: ShellWindow, projectId: string, directory: string, needs: Needs) {
  const { endpoint, resources } = needs
  const { worktrees } = resources
  worktrees.setWindowRepoPath(projectId, directory)
  window.on('closed', () => worktrees.deleteWindowRepoPath(projectId))

  const remotes = (await listRemotes(directory)).length > 0
  if (window.destroyed) {
    logger.debug('git', 'watcher-init', `Window ${projectId}: window destroyed before watcher creation`)
    return
  }
  logger.debug('git', 'watcher-init', `Window ${projectId}: creating watcher with hasRemotes=${remotes}`)
  worktrees.getOrCreateWatcher(directory, [directory], remotes)
  window.on('closed', () => worktrees.releaseWatcher(directory))
  window.on(
    'closed',
    watchWorkflow(directory, () => endpoint.push(window, 'ivraDirectory.onWorkflowChange')),
  )
}
