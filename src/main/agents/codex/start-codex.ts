import { callsOf, type ServiceRegistry } from '@main/core/calls/service-registry'
import type { DatabaseConnection } from '@main/core/database/connection'
import { getDefaultSessionsRoot } from '@main/core/environment/codex-paths'
import { logger } from '@main/core/logging/logger'
import { readSettings } from '@main/core/settings/settings-service'
import type { CodexEvent } from '@shared/agent-sessions'
import { errorMessageOf } from '@shared/error-message'
import { extractModelId } from '@shared/models'
import { CredentialService } from '@shared/schema/havrindel/v1/credential_pb'
import { IsolationError } from '../isolation/isolation'
import { commandOf, findOnPath } from '../programs/find-program'
import { decideNextTurn } from '../start/next-turn'
import { loadPromptOrNothing } from '../start/role-commands'
import type { SessionStart, StartRuntime } from '../start/session-start'
import { findRolloutByThreadId, loadRolloutReplay } from '../transcripts/codex-rollout'
import { composeCodexArguments } from './codex-arguments'
import { CodexSession } from './codex-session'

interface CodexNeeds {
  registry: ServiceRegistry
  connection: DatabaseConnection
}

/** Starts or resumes Codex threads. No process runs until the first message. */
export function createCodexRuntime({ registry, connection }: CodexNeeds): StartRuntime {
  /** By worktree. */
  const approvalPolicyOverrides = new Map<string, string>()

  return async (start) => {
    const { request, dataDir, resourcesPath, events } = start
    const { tabId, worktreePath = process.cwd(), resumeSessionId, initialMessage } = request
    if (start.isolation.kind !== 'host') {
      throw new IsolationError('SANDBOX_PREFLIGHT_FAILED', 'Codex cannot run in a Docker sandbox or a dev container.')
    }
    const path = await findOnPath('codex', process)
    if (!path) throw new Error('Codex binary not found — install codex CLI or set PATH')

    const threadArguments = await composeCodexArguments({
      ...{ run: request, dataDir, resourcesPath, worktreePath },
      model: extractModelId(request.preferredModel),
      settings: readSettings(connection)?.codex,
      approvalPolicyOverride: approvalPolicyOverrides.get(worktreePath),
    })
    logger.debug('codex', 'session', `Starting a Codex thread (tabId=${tabId})`, { resumeSessionId })
    const [command, args] = commandOf(path, threadArguments)
    const [systemPrompt, apiKey] = await Promise.all([loadPromptOrNothing(start), readApiKey(registry)])
    const replayed = resumeSessionId ? await replayRollout(start, resumeSessionId) : []

    const session = new CodexSession({
      ...{ tabId, command, args, systemPrompt, events },
      // The agent would wait for the user's editor, for example in `git rebase --continue`.
      env: { ...process.env, GIT_EDITOR: 'true', ...(apiKey && { CODEX_API_KEY: apiKey }) },
      resumeThreadId: resumeSessionId || undefined,
      storeSessionId: start.storeSessionId,
      setApprovalPolicy: (policy) => void approvalPolicyOverrides.set(worktreePath, policy),
    })
    if (initialMessage) session.send(initialMessage)
    else if (resumeSessionId) await resumeTurn(start, session, replayed)
    return session
  }
}

/** Without a stored key Codex uses its own login. */
async function readApiKey(registry: ServiceRegistry): Promise<string | undefined> {
  try {
    const { credentials } = await callsOf(registry, CredentialService).getCredentials()
    return credentials?.providers['codex-api-key']?.token
  } catch {
    return undefined
  }
}

async function resumeTurn(start: SessionStart, session: CodexSession, replayed: CodexEvent[]): Promise<void> {
  const { role, tabId } = start.request
  const holds = async (text: string) =>
    replayed.some((event) => event.type === 'user-input' && event.text.includes(text))
  const isCutOff = replayed.length > 0 && replayed.at(-1)?.type !== 'turn-completed'
  const next = decideNextTurn({
    role,
    turn: start.cutOffTurn,
    isFinished: !isCutOff,
    isCutOff,
    isGivenMore: await start.lacksInstructions(holds),
  })
  if (next.prompt) session.send(next.prompt)
  if (next.notice) start.events.queueMessage(tabId, { type: next.notice })
}

/** Answers the events that were sent to the windows. Never fails. */
async function replayRollout({ request: { tabId }, events }: SessionStart, threadId: string): Promise<CodexEvent[]> {
  let replayed: CodexEvent[] = []
  try {
    const rollout = await findRolloutByThreadId(threadId, getDefaultSessionsRoot())
    if (!rollout) return replayed
    const { replayEvents, artifacts } = await loadRolloutReplay(rollout)
    replayed = replayEvents
    for (const event of replayEvents) events.broadcastSdkEvent('sdk.onCodexEvent', { tabId, event, isReplay: true })
    if (artifacts.length === 0) return replayed
    events.broadcastSdkEvent('sdk.onArtifactReplay', { tabId, artifacts })
    logger.info('session', 'codexReplay', `Restored ${artifacts.length} artifact(s) for tabId=${tabId}`)
  } catch (error) {
    logger.debug('session', 'codexReplay', `Rollout replay failed — ${errorMessageOf(error)}`)
  }
  return replayed
}
