import { randomUUID } from 'node:crypto'
import { callsOf, type ServiceRegistry } from '@main/core/calls/service-registry'
import type { DatabaseConnection } from '@main/core/database/connection'
import { featureFlags } from '@main/core/feature-flags'
import { logger } from '@main/core/logging/logger'
import { readSettings } from '@main/core/settings/settings-service'
import { unlessAborted } from '@main/core/waiting'
import {
  findProject,
  findTab,
  type ProgramAnswers,
  type ResolveWorkBase,
  readUnfinishedMessages,
  repairWorktree,
  storeLaunchParams,
  storeShellType,
  storeUnfinishedMessages,
} from '@main/projects'
import { assertPromptExists, narrowFormerRules, syncWorktree } from '@main/projects/workflow'
import {
  type AgentRuntime,
  isAgentRuntime,
  RUNTIME_NAMES,
  type RunReference,
  type SdkSpawnRequest,
  type SessionFailure,
} from '@shared/agent-sessions'
import { errorMessageOf } from '@shared/error-message'
import { type AskedRun, parseLaunchParams, pickLaunchParams, unstartedRunOf } from '@shared/launch-params'
import { resolveEffectiveModel, resolveRuntime, SHELL_TYPES } from '@shared/models'
import { RepositoryWindowService, RuntimeTarget } from '@shared/schema/havrindel/v1/repository_window_pb'
import { IvraDirectoryService } from '@shared/schema/havrindel/v2/ivra_directory_pb'
import type { IsolatedPlaces } from '../isolation/create-isolation'
import { IsolationError } from '../isolation/isolation'
import type { Prompts } from '../prompts/prompts'
import type { InstructionRecords } from '../sessions/instructions'
import type { SessionEvents } from '../sessions/session-events'
import type { SessionScope, Sessions } from '../sessions/sessions'
import { findDefaultRuntime } from './default-runtime'
import { findProtectedBranch } from './protected-branch'
import { type SessionStart, type StartRuntime, TranscriptNotFoundError } from './session-start'
import { parseUnfinishedMessages } from './unfinished-messages'

export interface StartNeeds {
  registry: ServiceRegistry
  connection: DatabaseConnection
  dataDir: string
  resourcesPath: string
  runtimes: Record<AgentRuntime, StartRuntime>
  isolation: Pick<IsolatedPlaces, 'resolveIsolation'>
  sessions: Sessions
  events: SessionEvents
  prompts: Prompts
  programAnswers: ProgramAnswers
  instructions: InstructionRecords
  resolveWorkBase: ResolveWorkBase
  isGuardedBranch(tabId: string, branch: string): Promise<boolean>
  /** Whether Claude Code has ever worked for Ivra on this machine. */
  hasUsedClaude(): boolean
}

/** Starts or resumes a tab's agent. False when a coded error has been pushed instead, such as a failed isolation. */
export async function startSession(needs: StartNeeds, asked: SdkSpawnRequest): Promise<boolean> {
  const runId = asked.runId || randomUUID()
  const request = { ...asked, runId }
  const { tabId, role, helpMode } = request
  const runtime = chooseRuntime(needs.connection, request)
  const { preferredModel, resumeSessionId } = request
  logger.debug('session', 'sdkSpawn', `Starting a session (tabId=${tabId})`, {
    role,
    runtime,
    preferredModel,
    resumeSessionId,
  })
  if (!helpMode) recordStartOnTab(needs, request, runtime)

  try {
    const worktreePath = (!helpMode && request.worktreePath) || undefined
    await needs.sessions.start(tabId, { runId, runtime, worktreePath }, async (scope) => {
      const isOpen = runtime === 'claude' && isWithoutChoice(needs.connection, request)
      const usable = isOpen ? await findDefaultRuntime(needs.hasUsedClaude) : runtime
      if (usable !== runtime) {
        scope.setRuntime(usable)
        recordRuntime(needs, tabId, usable)
      }
      return needs.runtimes[usable](await prepareStart(needs, { ...request, runtime: usable, worktreePath }, scope))
    })
    return true
  } catch (error) {
    storeFailure(needs, request, errorMessageOf(error))
    const report = (failure: SessionFailure['error']) => {
      needs.events.broadcastSdkEvent('sdk.onError', { tabId, runId, error: failure })
      return false
    }
    if (error instanceof IsolationError) {
      const place = error.code === 'SANDBOX_PREFLIGHT_FAILED' ? 'Sandbox' : 'Container'
      logger.error('session', 'sdkSpawn', `${place} setup failed (tabId=${tabId})`, error)
      return report({ code: error.code, message: error.message })
    }
    if (error instanceof TranscriptNotFoundError) {
      return report({ code: 'TRANSCRIPT_NOT_FOUND', sessionId: error.sessionId })
    }
    const facts = `tabId=${tabId}, role=${role ?? '(none)'}, runtime=${runtime}`
    logger.error('session', 'sdkSpawn', `SDK spawn failed (${facts})`, error)
    throw error
  }
}

/** The help assistant, unknown runtimes and those that the build has switched off run on Claude. */
function chooseRuntime(connection: DatabaseConnection, request: SdkSpawnRequest): AgentRuntime {
  const { tabId, helpMode, preferredModel } = request
  const runtime = request.runtime ?? resolveRuntime(preferredModel || modelOfSettings(connection, request))
  if (helpMode || runtime === 'claude' || !isAgentRuntime(runtime)) return 'claude'
  if (featureFlags[runtime]) return runtime
  logger.warn('session', 'sdkSpawn', `${RUNTIME_NAMES[runtime]} disabled — coercing to Claude (tabId=${tabId})`)
  return 'claude'
}

/**
 * Whether any installed agent program will do: no model is chosen, and no conversation is resumed. The programs on this
 * machine say nothing about a sandbox or a container.
 */
function isWithoutChoice(connection: DatabaseConnection, request: SdkSpawnRequest): boolean {
  if (request.helpMode || request.resumeSessionId) return false
  if (request.preferredModel || modelOfSettings(connection, request)) return false
  const tab = findTab(connection, request.tabId)
  return !!tab && findProject(connection, tab.repository_window_id)?.runtime_target === RuntimeTarget.LOCAL
}

function recordRuntime({ registry, connection }: StartNeeds, tabId: string, runtime: AgentRuntime): void {
  callsOf(registry, RepositoryWindowService)
    .updateTabRuntime({ tabId, runtime })
    .catch(() => {})
  storeShellType(connection, tabId, SHELL_TYPES[runtime])
}

/** A window reads these back to resume the tab. The start neither waits for them nor fails with them. */
function recordStartOnTab(
  needs: StartNeeds,
  request: SdkSpawnRequest & { runId: string },
  runtime: AgentRuntime,
): void {
  const { registry, connection } = needs
  const { tabId, runId, initialMessage: text, role } = request
  recordRuntime(needs, tabId, runtime)
  if (request.resumeSessionId) return

  // A window has stored the task before. An agent that has another one started has not.
  const asked = unstartedRunOf(findTab(connection, tabId)?.launch_params) ?? ((role || text) && { text })
  const run: AskedRun | undefined = asked ? { ...asked, id: runId, state: 'asked' } : undefined
  const json = JSON.stringify({ ...pickLaunchParams(request), run })
  callsOf(registry, RepositoryWindowService)
    .updateTabLaunchParams({ tabId, launchParams: json === '{}' ? '' : json })
    .catch(() => {})
}

/** The page that has asked for the start may be gone, and an agent that has asked shows nothing to the user. */
function storeFailure({ connection }: StartNeeds, { tabId, runId }: RunReference, failure: string): void {
  const run = unstartedRunOf(findTab(connection, tabId)?.launch_params)
  if (run && run.id === runId) storeLaunchParams(connection, tabId, { run: { ...run, state: 'failed', failure } })
}

async function prepareStart(
  needs: StartNeeds,
  request: SdkSpawnRequest & { runtime: AgentRuntime },
  scope: SessionScope,
): Promise<SessionStart> {
  const { registry, connection, dataDir, resourcesPath, events, prompts } = needs
  const { tabId, runId, worktreePath, issueId, runtime } = request

  async function prepareWorktree(): Promise<void> {
    if (!worktreePath) return
    await repairWorktree(connection, worktreePath, tabId).catch((error) =>
      logger.warn('session', 'sdkSpawn', `Worktree repair failed — continuing anyway (tabId=${tabId})`, `${error}`),
    )
    await syncWorktree(worktreePath, resourcesPath).catch(() => {})
  }

  async function loadCommandPrompt(commandName: string): Promise<string> {
    const asked = { directoryPath: worktreePath, commandName, tabId, issueId, runtime }
    return (await callsOf(registry, IvraDirectoryService).getIvraCommandPrompt(asked)).prompt
  }

  await prepareWorktree()
  const tab = request.helpMode ? undefined : findTab(connection, tabId)
  // Without its tab the project's isolation is unknown, and nothing would ever end the agent.
  if (!tab && !request.helpMode) throw new Error(`Tab not found: ${tabId}`)
  const project = tab && findProject(connection, tab.repository_window_id)
  try {
    if (project) await narrowFormerRules(project.directory_path)
  } catch (error) {
    logger.warn('session', 'permissions', 'The local permissions were not updated', `${error}`)
  }
  const isResume = Boolean(request.resumeSessionId)
  const { commandPath } = request
  if (commandPath && worktreePath && !isResume) {
    assertPromptExists(needs, { tabId, directoryPath: worktreePath, commandPath })
  }
  const { run, isPlanMode = false } = isResume ? parseLaunchParams(tab?.launch_params) : {}
  const unfinishedMessages = parseUnfinishedMessages(tab && readUnfinishedMessages(connection, tabId))
  const agent = { tabId, runId, runtime, worktreePath, isResume, onEnd: scope.onEnd }
  const isolation = await unlessAborted(scope.closing, needs.isolation.resolveIsolation(project, agent))
  const model = request.preferredModel || modelOfSettings(connection, request)
  const isAttributed = readSettings(connection).agentAttribution
  const projectDirectory = project?.directory_path
  const findForbiddenPrograms = async () =>
    project ? needs.programAnswers.findForbidden(project.id, worktreePath ?? project.directory_path, runtime) : []
  const protectedBranch = project && (await findProtectedBranch(needs, project))
  return {
    ...scope,
    ...{ dataDir, resourcesPath, events, prompts, request, isolation, model, isAttributed, projectDirectory },
    ...{ cutOffTurn: run?.turn, unfinishedMessages, isPlanMode },
    storePlanMode: (isPlanMode) => storeLaunchParams(connection, tabId, { isPlanMode }),
    storeUnfinishedMessages(messages) {
      try {
        storeUnfinishedMessages(connection, tabId, messages)
      } catch (error) {
        // A full disk must not keep a message from the agent. Only the next start of Ivra would miss it.
        logger.error('session', 'send', `The messages to the agent were not stored (tabId=${tabId})`, error)
      }
    },
    ...{ loadCommandPrompt, prepareWorktree, findForbiddenPrograms, protectedBranch },
    isGuardedBranch: (branch) => needs.isGuardedBranch(tabId, branch),
    lacksInstructions: (holds) => needs.instructions.areMissing(tabId, holds),
  }
}

function modelOfSettings(connection: DatabaseConnection, { role, commandPath }: SdkSpawnRequest): string | undefined {
  if (!role) return undefined
  try {
    return resolveEffectiveModel(
      commandPath?.includes('human-review') ? 'human_review' : role,
      readSettings(connection),
    )
  } catch {
    return undefined // The agent's own default.
  }
}
