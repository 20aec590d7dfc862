/*
 * Builds a test bench around the main process's agents: a tracked project, a place with an
 * installed agent program, a bridge on that place's socket, and a page that exchanges encoded
 * frames with the shell. What the agents push, broadcast or notify lands in arrays, and the
 * returned helpers search these or wait for an entry to arrive. Order matters during setup: the
 * program is installed and the process environment replaced before the bridge and the agents are
 * created. It has to be called inside a running test, since the cleanup is registered with
 * `onTestFinished`.
 */
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { createAgents } from '@main/agents'
import { resolveSocketPath } from '@main/core/environment/socket-path'
import type { AttentionRequest } from '@main/core/notifications/attention'
import type { SdkSpawnRequest, SessionMessageBatch } from '@shared/agent-sessions'
import { decode, encode } from '@shared/window-bridge/wire'
import { onTestFinished, vi } from 'vitest'
import { startBridge } from './bridge'
import { type ModelScript, startModelServer } from './model-server'
import { processesWith } from './processes'
import { createPlace, environmentOf, installClaudeCode, type Place } from './program'
import { createTrackedProject } from './tracked-project'

const resourcesPath = join(import.meta.dirname, '../../resources')

/** A record of Claude Code, as far as tests look at it. */
export interface ClaudeRecord {
  type: string
  subtype?: string
  uuid?: string
  session_id?: string
  result?: string
  is_error?: boolean
  terminal_reason?: string
  message?: { content: string | { type: string; text?: string }[] }
}

/** The agents of the main process with the real Claude Code and a scripted model, and a page that talks to them. */
export async function startAgentSessions(script: ModelScript, install = installClaudeCode) {
  // The model server starts first because the installation needs its address.
  const model = await startModelServer(script)
  return { model, ...(await startAgentsWith((place) => install(place, model.url))) }
}

/** The same for any agent program that `install` sets up. */
export async function startAgentsWith(install: (place: Place) => Promise<void>, hasUsedClaude = false) {
  const project = await createTrackedProject()
  const place = createPlace()
  await install(place)
  const socketPath = resolveSocketPath(place.home, process.platform)
  const ofIvra = { HAVRINDEL_MCP_SERVER: join(resourcesPath, 'mcp-server.mjs'), HAVRINDEL_SOCKET: socketPath }
  const environment = { ...environmentOf(place), ...ofIvra }
  // Goes through the names of both environments: those the place lacks are stubbed as undefined,
  // so the variables of whoever runs the tests do not reach the agents.
  for (const name of Object.keys({ ...process.env, ...environment })) {
    vi.stubEnv(name, (environment as NodeJS.ProcessEnv)[name])
  }
  const bridge = await startBridge(socketPath)
  bridge.setRequestHandler(project.handleRequest)
  project.connectBridge(bridge.bridge)

  const { shell } = project
  const pushed: { kind: string; payload: object }[] = []
  const tabEvents: unknown[][] = []
  const notified: AttentionRequest[] = []
  const finishedUsage: string[] = []
  const agents = createAgents({
    ...project,
    endpoint: shell.endpoint,
    dataDir: place.home,
    resourcesPath,
    finishOpenCodeUsage: (sessionId) => void finishedUsage.push(sessionId),
    recordClaudeAccount: () => {},
    hasUsedClaude: () => hasUsedClaude,
    ingestClaudeTranscript: async () => {},
    // Asks the same handler that serves the bridge; any answer other than `true` counts as not
    // guarded.
    isGuardedBranch: async (tab_id, branch) =>
      (await project.handleRequest('isGuardedBranch', { tab_id, branch })) === true,
    push: (kind, payload) => void pushed.push({ kind, payload }),
    broadcastIvraEvent: (_tabId, type, body) => void tabEvents.push([type, body]),
    notify: (request) => void notified.push(request),
  })
  // Processes and servers end while the stubbed environment is still in force; the real one comes
  // back last.
  onTestFinished(async () => {
    await agents.tabProcesses.endAll()
    await agents.endOpenCodeServers()
    vi.unstubAllEnvs()
  })

  const page = shell.windowManager.open('/repository/test')
  const answers = new Map<number, { resolve(value: never): void; reject(error: Error): void }>()
  shell.connectPage(page, (frame) => {
    const message = decode(frame)
    if (message?.kind === 'answer') answers.get(message.id)?.resolve(message.value as never)
    if (message?.kind === 'failure') answers.get(message.id)?.reject(new Error(message.message))
  })
  const request = <Result>(member: string, ...args: unknown[]) =>
    new Promise<Result>((resolve, reject) => {
      // Entries are never removed, so the size yields 1, 2, 3 and so on. If answered ones were
      // deleted, two requests with the first answered would leave a size of 1, and the next would
      // take over id 2, which is still waiting.
      const id = answers.size + 1
      // Registered before the frame is sent, so that even an immediate answer finds its promise.
      answers.set(id, { resolve, reject })
      shell.fromPage(page, encode({ kind: 'request', id, member, args }))
    })

  const { id: tabId, worktreePath } = await project.createTab('Ada', 'worker')
  const told = <Payload>(kind: string) =>
    pushed.filter((push) => push.kind === kind).map(({ payload }) => payload as Payload)
  // Without an argument this matches batches whose `isReplay` is undefined, which leaves replayed
  // ones out; `records(true)` gives those instead.
  const records = (isReplay?: boolean) =>
    told<SessionMessageBatch>('sdk.onMessage')
      .filter((batch) => batch.isReplay === isReplay)
      .flatMap(({ messages }) => messages.map(({ message }) => message as ClaudeRecord))
  // Counts from 1 and evaluates `items` again every 20 ms, so entries pushed after the call are
  // found. It gives up after 50 seconds.
  const nth = <Item>(items: () => Item[], count: number) =>
    vi.waitUntil(() => items()[count - 1], { timeout: 50_000, interval: 20 }) as Promise<Item>

  return {
    ...{
      project,
      place,
      agents,
      tabId,
      worktreePath,
      pushed,
      tabEvents,
      notified,
      finishedUsage,
      told,
      records,
      request,
    },
    /** A command about the tab. */
    command: (member: string, ...args: unknown[]) => shell.command(page, member, tabId, ...args),
    // `fields` comes last and can replace any default, including the tab and the worktree.
    spawn: (fields: Partial<SdkSpawnRequest> = {}) =>
      request('sdk.spawn', { tabId, worktreePath, role: 'worker', ...fields }),
    /** Waits for the `count`th push of a kind. */
    pushOf: <Payload>(kind: string, count = 1) => nth(() => told<Payload>(kind), count),
    /** Waits for the end of the `count`th turn. */
    resultOf: (count: number) => nth(() => records().filter(({ type }) => type === 'result'), count),
    /** Waits until this text has been streamed. */
    streamed: (text: string) => nth(() => records().filter((each) => JSON.stringify(each).includes(text)), 1),
    // Searches by the path inside this place, so that a Claude Code installed elsewhere on the
    // machine does not count.
    claudeProcesses: () => processesWith(join(place.home, 'bin', 'claude')),
    // A missing file gives undefined rather than an error, so a test can ask before the agent has
    // written it.
    readFile: (name: string) =>
      existsSync(join(worktreePath, name)) ? readFileSync(join(worktreePath, name), 'utf8') : undefined,
  }
}
