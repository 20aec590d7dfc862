import type { DatabaseConnection } from '@main/core/database/connection'
import { runProgram } from '@main/core/environment/run-program'
import { logger } from '@main/core/logging/logger'
import type { ShellWindow } from '@main/desktop/shell'
import { RuntimeTarget } from '@shared/schema/havrindel/v1/repository_window_pb'
import { findProject } from '../records/repository-record'
import type { TabProcesses } from '../tabs/tab-processes'

/** What runs for a project while its window is open. */
export interface ProjectResources {
  processes: Pick<TabProcesses, 'endOfProject'>
  worktrees: {
    setWindowRepoPath(projectId: string, directory: string): void
    deleteWindowRepoPath(projectId: string): void
    registerSandboxConfig(directory: string, config: SandboxConfig): void
    getOrCreateWatcher(
      directory: string,
      worktreePaths: string[],
      hasRemotes: boolean,
      sandboxConfig?: SandboxConfig,
    ): unknown
    releaseWatcher(directory: string): void
  }
  sandboxes?: {
    acquireForWindow(projectId: string, project: ProjectRow): Promise<unknown>
    /** Does nothing for a project without a sandbox. */
    releaseForWindow(projectId: string): Promise<void>
  }
}

export interface SandboxConfig {
  sandboxName: string
  clonePath: string
  /** From a worktree's path on the host to its path in the sandbox. */
  worktreeMap: Map<string, string>
}

export interface ProjectRow {
  directory_path: string
  runtime_target: number
  sandbox_name: string | null
  sandbox_data_directory: string | null
  container_shutdown_behavior: number
}

interface Needs {
  connection: DatabaseConnection
  resources: ProjectResources
  /** Whether any window shows the project. */
  isOpen(projectId: string): boolean
}

/** Starts what the window of a project needs. All of it ends when the window has closed. */
export function startProjectResources(window: ShellWindow, projectId: string, needs: Needs): void {
  const { connection, resources } = needs
  window.on('closed', () => {
    // A window can also close unasked, as when the browser crashes.
    if (connection.isOpen()) void resources.processes.endOfProject(projectId)
    // Also for a project that got its sandbox only after the window had opened.
    void releaseSandbox(projectId, resources)
  })

  if (!connection.isOpen()) {
    logger.debug('git', 'watcher-init', `No DB connection — skipping watcher for window ${projectId}`)
    return
  }
  const project = findProject(connection, projectId)
  if (!project) return
  watchWorktrees(window, projectId, project, needs).catch((error) =>
    logger.warn('git', 'watcher-init', `Failed to start git watcher for window ${projectId}: ${error.message}`),
  )
  void holdSandbox(window, projectId, project, needs)
}

async function watchWorktrees(window: ShellWindow, projectId: string, project: ProjectRow, { resources }: Needs) {
  const { worktrees } = resources
  const { directory_path: directory, sandbox_name: sandboxName } = project
  worktrees.setWindowRepoPath(projectId, directory)
  window.on('closed', () => worktrees.deleteWindowRepoPath(projectId))

  const remotes = await hasRemotes(directory)
  if (window.destroyed) {
    logger.debug('git', 'watcher-init', `Window ${projectId}: window destroyed before watcher creation`)
    return
  }
  const sandboxConfig =
    project.runtime_target === RuntimeTarget.DOCKER_SANDBOX && sandboxName
      ? { sandboxName, clonePath: directory, worktreeMap: new Map<string, string>() }
      : undefined
  if (sandboxConfig) worktrees.registerSandboxConfig(directory, sandboxConfig)
  const facts = `hasRemotes=${remotes} sandbox=${sandboxConfig !== undefined}`
  logger.debug('git', 'watcher-init', `Window ${projectId}: creating watcher with ${facts}`)
  worktrees.getOrCreateWatcher(directory, [directory], remotes, sandboxConfig)
  window.on('closed', () => worktrees.releaseWatcher(directory))
}

async function holdSandbox(window: ShellWindow, projectId: string, project: ProjectRow, { resources, isOpen }: Needs) {
  const { sandbox_name: name, sandbox_data_directory: dataDirectory } = project
  if (project.runtime_target !== RuntimeTarget.DOCKER_SANDBOX || !name || !dataDirectory) return
  try {
    await resources.sandboxes?.acquireForWindow(projectId, project)
  } catch (error) {
    logSandboxFailure(`Window ${projectId}: FAILED to acquire sandbox "${name}"`, error)
  }
  // While it was being acquired, the closing window had nothing to release yet.
  if (window.destroyed && !isOpen(projectId)) await releaseSandbox(projectId, resources)
}

async function releaseSandbox(projectId: string, { sandboxes }: ProjectResources): Promise<void> {
  try {
    await sandboxes?.releaseForWindow(projectId)
  } catch (error) {
    logSandboxFailure(`Window ${projectId}: FAILED to release sandbox`, error)
  }
}

function logSandboxFailure(message: string, error: unknown): void {
  logger.error('sandbox', 'window-lifecycle', message, error)
}

/** A folder that git cannot read counts as one without. */
async function hasRemotes(directory: string): Promise<boolean> {
  const { stdout } = await runProgram({ program: 'git', args: ['remote', '-v'], options: { cwd: directory } })
  return stdout.includes('(fetch)')
}
