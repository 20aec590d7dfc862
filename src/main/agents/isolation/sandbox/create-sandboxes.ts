import { posix } from 'node:path'
import type { DatabaseConnection } from '@main/core/database/connection'
import type { BroadcastIvraEvent } from '@main/core/events/tab-events'
import { disableHooksWhere } from '@main/core/git/hooks'
import { logger } from '@main/core/logging/logger'
import { createTurns } from '@main/core/turns'
import type { WindowEndpoint } from '@main/core/window-bridge/window-endpoint'
import {
  findProject,
  findProjectByDirectory,
  findTab,
  findTabByWorktree,
  type ProjectSandboxes,
  type RepositoryRow,
  type ResolveWorkBase,
  type TabRow,
  type UpstreamSyncResult,
} from '@main/projects'
import type { SandboxStatusEvent } from '@shared/sandboxes'
import { RuntimeTarget } from '@shared/schema/havrindel/v1/repository_window_pb'
import { endMarked } from '../end-inside'
import { BRIDGE_SHIM, TAB_VARIABLE } from '../isolated-command'
import { type AgentPlacement, type OpenBridge, type SandboxContext, subfolderOf } from '../isolation'
import { assertPassed } from '../preflight'
import { succeeds } from '../run-isolation-program'
import { runSandboxPreflightValidation } from './sandbox-checks'
import { createSandboxOpenCode } from './sandbox-opencode'
import { SandboxRegistry } from './sandbox-registry'
import { registerSandboxHandlers } from './sandbox-requests'
import { ClaudeSandboxRuntime, type SandboxOpenParams } from './sandbox-runtime'
import { bringWorkToHost, findTabDirectory, type SandboxSync } from './sandbox-sync'
import { syncUpstreamInSandbox, type UpstreamSync } from './sandbox-upstream'
import { cleanupSandboxWorktree, propagateBranchToSandbox, type SandboxTab } from './sandbox-worktree'
import { sandboxExecArgs, sbx, toSandboxPath } from './sbx'
import { createWindowSandboxes, openParamsOf } from './window-sandboxes'

export interface SandboxesNeeds {
  endpoint: WindowEndpoint
  connection: DatabaseConnection
  resourcesPath: string
  broadcastIvraEvent: BroadcastIvraEvent
  resolveWorkBase: ResolveWorkBase
  /** Reads a host worktree's git status again. */
  refreshWorktree(repoPath: string, worktreePath: string): Promise<void>
}

export type Sandboxes = ReturnType<typeof createSandboxes>

/** The Docker sandboxes of projects, and the worktrees that tabs have in them. Starts no program until one is used. */
export function createSandboxes(needs: SandboxesNeeds, openBridge: OpenBridge) {
  const { endpoint, connection, resourcesPath } = needs
  const push = (event: SandboxStatusEvent) => endpoint.broadcast('sandbox.onStatusChanged', event)
  const registry = new SandboxRegistry({
    runtime: new ClaudeSandboxRuntime({ remoteTimeoutMs: 30_000 }),
    onStatusChange: push,
  })
  const windows = createWindowSandboxes({
    registry,
    push,
    shutdownBehaviorOf: (id) =>
      connection.isOpen() ? findProject(connection, id)?.container_shutdown_behavior : undefined,
  })
  registerSandboxHandlers(endpoint, registry, windows)

  /** By sandbox name: from a worktree's path on the host to its path in the sandbox, while an agent works there. */
  const worktreeMaps = new Map<string, Map<string, string>>()
  const liveTabs = new Map<string, SandboxTab>()
  /** Tabs with a live agent outside any sandbox. */
  const liveTabsOnHost = new Set<string>()
  /** The tabs of a sandbox share its refs, which git cannot update from two fetches at once. */
  const inGitTurn = createTurns()
  const openCodeServers = new Map<string, SandboxContext['openCodeServer']>()

  function worktreeMapOf(sandboxName: string): Map<string, string> {
    const map = worktreeMaps.get(sandboxName) ?? new Map<string, string>()
    worktreeMaps.set(sandboxName, map)
    return map
  }

  function openCodeServerOf(projectId: string, name: string): SandboxContext['openCodeServer'] {
    const server =
      openCodeServers.get(name) ?? createSandboxOpenCode(() => windows.readyHandle(projectId, name), resourcesPath)
    openCodeServers.set(name, server)
    return server
  }

  function assertRunning(sandboxName: string): void {
    if (!registry.get(sandboxName)) throw new Error(`Sandbox "${sandboxName}" is not running`)
  }

  function sandboxTabOf(tabId: string): SandboxTab | undefined {
    // A live agent's work is in the sandbox in which it was started, whatever the settings say by now.
    if (liveTabs.has(tabId)) return liveTabs.get(tabId)
    const project = findProject(connection, findTab(connection, tabId)?.repository_window_id ?? '')
    const sandboxName = project && sandboxNameOf(project)
    return sandboxName ? { tabId, sandboxName, repoRoot: project.directory_path } : undefined
  }

  /** Undefined when the tab's work is on the host, which the project may have left for a sandbox since. */
  const placeOfWork = (tabId: string) => (liveTabsOnHost.has(tabId) ? undefined : sandboxTabOf(tabId))

  disableHooksWhere((directory) => {
    if (!connection.isOpen()) return false
    const tab = findTabByWorktree(connection, directory)
    if (tab) return sandboxTabOf(tab.id) !== undefined
    // New worktrees are made from the project's own directory, also for branches from the sandbox.
    const project = findProjectByDirectory(connection, directory)
    return project !== undefined && sandboxNameOf(project) !== undefined
  })

  async function resolveSandboxContext(project: RepositoryRow, agent: AgentPlacement): Promise<SandboxContext> {
    const params = requireOpenParams(project)
    const { sandboxName, dataDirectory, repoPath: repoRoot } = params
    const { port, bridge } = await openBridge('sandbox', agent)
    await windows.readyHandle(project.id, sandboxName)
    assertPassed(
      'Sandbox',
      await runSandboxPreflightValidation({ ...params, bridgePort: port, runtime: agent.runtime }),
    )

    const tab = { tabId: agent.tabId, sandboxName, repoRoot }
    // An agent of a killed Ivra may still finish its turn.
    await succeeds(sbx(sandboxExecArgs(sandboxName, endMarked(`${TAB_VARIABLE}=${tab.tabId}`))))
    liveTabs.set(tab.tabId, tab)
    agent.onEnd(() => liveTabs.delete(tab.tabId))
    const directory = (await prepareWorktree(tab, agent)) ?? toSandboxPath(repoRoot)
    if (agent.runtime === 'claude') await assertToolsAreCommitted(sandboxName, directory)
    logger.info('sandbox', 'resolve', `Tab ${tab.tabId} runs in sandbox "${sandboxName}" at ${directory}`)
    return {
      kind: 'sandbox',
      ...tab,
      runId: agent.runId,
      directory,
      dataDirectory,
      bridge,
      whenRunning: async () => void (await windows.readyHandle(project.id, sandboxName)),
      openCodeServer: openCodeServerOf(project.id, sandboxName),
    }
  }

  async function prepareWorktree(tab: SandboxTab, agent: AgentPlacement): Promise<string | undefined> {
    const { tabId, sandboxName, repoRoot } = tab
    const { worktreePath, isResume } = agent
    if (!worktreePath || worktreePath === repoRoot) return undefined

    function onWorkKept(kept: string): void {
      const message = `Unsaved work of the last task was kept in ${kept} in sandbox "${sandboxName}"`
      logger.warn('sandbox', 'propagate', message)
      needs.broadcastIvraEvent(tabId, 'ivra.v1.statusUpdate', { message, branch: '', cwd: '' })
    }
    const base = await needs.resolveWorkBase(worktreePath)
    const ownBranch = findTab(connection, tabId)?.base_branch || undefined
    const directory = await inGitTurn(sandboxName, () =>
      propagateBranchToSandbox({ ...tab, worktreePath, base, ownBranch, isResume, onWorkKept }),
    )
    if (!directory) return undefined

    worktreeMapOf(sandboxName).set(worktreePath, directory)
    void needs.refreshWorktree(repoRoot, worktreePath)
    agent.onEnd((ending) => {
      worktreeMapOf(sandboxName).delete(worktreePath)
      // A session that was only closed will be resumed in its worktree. `sbx exec` would start a stopped sandbox.
      if (ending !== 'kill' || !registry.get(sandboxName)) return
      return inGitTurn(sandboxName, () => cleanupSandboxWorktree(tab))
    })
    return directory
  }

  /** Finds the sandbox directory for a terminal in one of the tab's host directories: its worktree, or the root clone. */
  async function resolveSandboxTerminalContext(project: RepositoryRow, tab: TabRow, cwd: string) {
    const { sandboxName, repoPath: repoRoot } = requireOpenParams(project)
    await windows.readyHandle(project.id, sandboxName)
    const worktreePath = tab.worktree_path || repoRoot
    const root = await findTabDirectory({ tabId: tab.id, sandboxName, repoRoot }, worktreePath)
    const directory = posix.join(root ?? toSandboxPath(repoRoot), subfolderOf(worktreePath, cwd) ?? '')
    return { sandboxName, directory }
  }

  const forProjects: ProjectSandboxes = {
    acquireForWindow: windows.acquireForWindow,
    releaseForWindow: windows.releaseForWindow,
    reconcileSandbox: (project) => void windows.reconcile(project),
    configOf(project) {
      const sandboxName = sandboxNameOf(project)
      if (!sandboxName) return undefined
      return { sandboxName, clonePath: toSandboxPath(project.directory_path), worktreeMap: worktreeMapOf(sandboxName) }
    },
    async runInSandbox(sandboxName, directory, command) {
      assertRunning(sandboxName)
      return sbx(sandboxExecArgs(sandboxName, command, { directory }), 10_000)
    },
  }

  return {
    forProjects,
    resolveSandboxContext,
    resolveSandboxTerminalContext,
    /** For an agent that starts on the host or in a dev container, which has the host's files. */
    noteAgentOnHost({ tabId, onEnd }: AgentPlacement): void {
      liveTabsOnHost.add(tabId)
      onEnd(() => liveTabsOnHost.delete(tabId))
    },
    usesSandbox: (tabId: string) => sandboxTabOf(tabId) !== undefined,
    closeAll: () => registry.closeAll(),

    /** Brings a tab's work from its sandbox to its host worktree. "skipped": it does not work in one. */
    async syncFromSandbox(sync: SandboxSync): Promise<'skipped' | 'done'> {
      const tab = placeOfWork(sync.tabId)
      if (!tab) return 'skipped'
      await registry.whenSettled(tab.sandboxName)
      // Only the user decides on changes of the host's default branch.
      const isDefault = sync.otherBranch === (await needs.resolveWorkBase(tab.repoRoot)).branch
      return bringWorkToHost(tab, isDefault ? { ...sync, otherBranch: undefined } : sync)
    },

    /** Undefined for a tab that does not work in a sandbox. */
    async syncUpstream(
      tabId: string,
      worktreePath: string,
      sync: UpstreamSync,
    ): Promise<UpstreamSyncResult | undefined> {
      const tab = placeOfWork(tabId)
      const directory = tab && (await findTabDirectory(tab, worktreePath))
      return directory ? inGitTurn(tab.sandboxName, () => syncUpstreamInSandbox(tab, directory, sync)) : undefined
    },
  }
}

function requireOpenParams(project: RepositoryRow): SandboxOpenParams {
  const params = openParamsOf(project)
  if (params) return params
  throw new Error('Sandbox mode is configured but sandbox name or data directory is missing — check Settings')
}

function sandboxNameOf({ runtime_target, sandbox_name }: RepositoryRow): string | undefined {
  return (runtime_target === RuntimeTarget.DOCKER_SANDBOX && sandbox_name) || undefined
}

/** A sandbox gets only what is committed. Without these files Claude Code would start, but have none of Ivra's tools. */
async function assertToolsAreCommitted(sandboxName: string, directory: string): Promise<void> {
  if (await succeeds(sbx(sandboxExecArgs(sandboxName, ['ls', '.mcp.json', BRIDGE_SHIM], { directory })))) return
  throw new Error(
    `The agent cannot reach Ivra from the sandbox: .mcp.json or ${BRIDGE_SHIM} is missing in ${directory}. Commit .mcp.json, .claude/settings.json and .ivra/scripts to the branch that work starts from.`,
  )
}
