import { logger } from '@main/core/logging/logger'
import { unlessAborted } from '@main/core/waiting'
import { parseModelPreference } from '@shared/models'
import { readProjectInstructions } from '../start/project-instructions'
import { loadPromptOrNothing, pickResumeKickoffMessage } from '../start/role-commands'
import { type SessionStart, TranscriptNotFoundError } from '../start/session-start'
import { mustIgnoreConfiguration } from './allowed-configuration'
import { type DirectoryClient, OpenCodeRequestError, type Prompt } from './opencode-client'
import { normalizeOpenCodeError } from './opencode-errors'
import { resolveOpenCodePlace } from './opencode-place'
import type { OpenCodeServerManager } from './opencode-server'
import { OpenCodeSession } from './opencode-session'

/** On the host. */
interface OpenCodeServers {
  usual: OpenCodeServerManager
  /** Ignores the configuration of projects. */
  restricted: OpenCodeServerManager
}

/** Creates or resumes a session on the tab's server. A resumed conversation is replayed before anything new. */
export async function spawnOpenCodeSession(
  start: SessionStart,
  servers: OpenCodeServers,
  finishUsage: (sessionId: string) => void,
): Promise<OpenCodeSession> {
  const { request, events, prompts } = start
  const { tabId, role, resumeSessionId } = request
  const isRestricted = mustIgnoreConfiguration(await start.findForbiddenPrograms(), start.isolation.kind)
  const host = isRestricted ? servers.restricted : servers.usual
  const place = await unlessAborted(start.closing, resolveOpenCodePlace(start, host))
  const [client, prompt] = await Promise.all([
    unlessAborted(start.closing, place.server.start()),
    loadPromptOrNothing(start),
  ])
  const instructions = isRestricted && readProjectInstructions(place.directory, 'opencode')
  const system = [prompt, instructions].filter(Boolean).join('\n\n')
  const firstOfRole = resumeSessionId ? pickResumeKickoffMessage(role) : role && 'Begin'
  const api = client.inDirectory(place.directory)
  const isResumed = resumeSessionId !== undefined && (await hasSession(api, resumeSessionId))
  // The user of a chat can begin anew in the same worktree. A worker or reviewer gives its issue up instead.
  if (resumeSessionId && !isResumed && firstOfRole) throw new TranscriptNotFoundError(resumeSessionId)
  const sessionId = isResumed ? resumeSessionId : await createSession(api, tabId)

  const settings = { model: toOpenCodeModel(start.model), system: system || undefined }
  const session = new OpenCodeSession({ tabId, sessionId, place, settings, events, prompts })
  try {
    await session.connect()
  } catch (error) {
    await session.kill()
    throw error
  }

  start.onEnd(() => finishUsage(sessionId))
  start.storeSessionId(sessionId)
  const isAwaitingUser = isResumed && (await session.replay())
  // OpenCode stores each message before it answers it.
  const lacksInstructions = isResumed && (await start.lacksInstructions(async () => true))
  if (resumeSessionId && !isResumed) events.queueMessage(tabId, { type: 'conversation_deleted' })

  // Told to go on, an agent that has asked something would do so without the answer.
  const firstText = request.initialMessage || (isAwaitingUser || lacksInstructions ? undefined : firstOfRole)
  const firstMessage = request.initialContent?.length ? request.initialContent : firstText
  if (firstMessage) session.send(firstMessage)
  else if (isAwaitingUser && !lacksInstructions) events.queueMessage(tabId, { type: 'awaiting_user' })
  return session
}

async function hasSession(api: DirectoryClient, sessionId: string): Promise<boolean> {
  try {
    await api.getSession(sessionId)
    return true
  } catch (error) {
    // The tab gives up a session that counts as missing, so a passing failure must not.
    if (!(error instanceof OpenCodeRequestError && [400, 404].includes(error.status))) throw toStartError(error)
    logger.warn('opencode', 'session', `Session ${sessionId} not found`)
    return false
  }
}

async function createSession(api: DirectoryClient, tabId: string): Promise<string> {
  try {
    return (await api.createSession(`Ivra session ${tabId}`)).id
  } catch (error) {
    throw toStartError(error)
  }
}

const toStartError = (error: unknown) => new Error(normalizeOpenCodeError(error).message, { cause: error })

function toOpenCodeModel(choice: string | undefined): Prompt['model'] {
  const preference = parseModelPreference(choice)
  return preference && { providerID: preference.provider, modelID: preference.model }
}
