import { randomUUID } from 'node:crypto'
import { rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { logger } from '@main/core/logging/logger'
import type { ThreadEvent } from '@openai/codex-sdk'
import type { AgentMessage, CodexEvent, ContentBlock, SlashCommand } from '@shared/agent-sessions'
import { errorMessageOf } from '@shared/error-message'
import { createAgentMark, SupervisedProcess } from '../processes/supervisor'
import type { AgentSession } from '../sessions/agent-session'
import type { SessionEvents } from '../sessions/session-events'

interface CodexSessionNeeds {
  tabId: string
  /** The command line with which every turn begins. */
  command: string
  args: string[]
  env: NodeJS.ProcessEnv
  systemPrompt: string
  resumeThreadId: string | undefined
  events: SessionEvents
  storeSessionId(threadId: string): void
  /** Takes effect at the next start. */
  setApprovalPolicy(policy: string): void
}

interface Turn {
  process?: SupervisedProcess
}

const IMAGE_EXTENSIONS: Record<string, string> = { 'image/jpeg': 'jpg', 'image/gif': 'gif', 'image/webp': 'webp' }
const MAX_STDERR_LENGTH = 2000

/**
 * A Codex thread: one process per turn, one turn after another. Codex's SDK does no more than start that process, but
 * would let it outlive a killed Ivra.
 */
export class CodexSession implements AgentSession {
  sessionId: string | undefined
  readonly #needs: CodexSessionNeeds
  readonly #tempFiles: string[] = []
  #queue = Promise.resolve()
  /** Cleared when the turn is stopped. */
  #currentTurn: Turn | undefined
  #isKilled = false

  constructor(needs: CodexSessionNeeds) {
    this.#needs = needs
    this.sessionId = needs.resumeThreadId
  }

  get isTurnRunning(): boolean {
    return this.#currentTurn !== undefined
  }

  send(content: string | ContentBlock[]): void {
    this.#queue = this.#queue.then(() => this.#runTurn(content))
  }

  async interrupt(): Promise<void> {
    if (!this.#currentTurn) return
    const { tabId, events } = this.#needs
    const stopped = this.#stopTurn()
    this.#push({ type: 'turn-ivra-interrupted' })
    events.broadcastSdkEvent('sdk.onError', { tabId, error: { message: 'interrupted' }, interrupted: true })
    await stopped
  }

  async kill(): Promise<void> {
    this.#isKilled = true
    await this.#stopTurn()
    await this.#queue
    await Promise.allSettled(this.#tempFiles.map((path) => rm(path)))
  }

  async getSupportedCommands(): Promise<SlashCommand[]> {
    return []
  }

  async setPermissionMode(mode: string): Promise<void> {
    this.#needs.setApprovalPolicy(mode === 'acceptEdits' || mode === 'bypassPermissions' ? 'never' : 'on-request')
  }

  /** No chat shows a Codex thread. */
  async loadReplay(): Promise<() => AgentMessage[]> {
    return () => []
  }

  async #stopTurn(): Promise<void> {
    const turn = this.#currentTurn
    this.#currentTurn = undefined
    await turn?.process?.terminate()
  }

  async #runTurn(content: string | ContentBlock[]): Promise<void> {
    if (this.#isKilled) return
    const { tabId, events } = this.#needs
    const turn: Turn = {}
    this.#currentTurn = turn
    try {
      const { text, images } = await this.#prepareInput(content)
      if (this.#currentTurn === turn) await this.#runProcess(turn, text, images)
      logger.info('codex', 'session', `Turn complete (tabId=${tabId})`)
    } catch (error) {
      if (this.#currentTurn !== turn) return
      logger.error('codex', 'session', `Turn failed (tabId=${tabId})`, error)
      events.broadcastSdkEvent('sdk.onError', { tabId, error: { message: errorMessageOf(error) }, interrupted: false })
    } finally {
      await turn.process?.terminate()
      this.#currentTurn = undefined
    }
  }

  async #prepareInput(content: string | ContentBlock[]): Promise<{ text: string; images: string[] }> {
    // Codex takes no system prompt, so it leads the turn that opens the thread.
    const texts = this.sessionId ? [] : [`<system>\n${this.#needs.systemPrompt}\n</system>`]
    const images: string[] = []
    for (const block of typeof content === 'string' ? [{ type: 'text', text: content } as const] : content) {
      if (block.type === 'text') texts.push(block.text)
      else {
        const path = join(tmpdir(), `ivra-codex-${randomUUID()}.${IMAGE_EXTENSIONS[block.source.media_type] ?? 'png'}`)
        this.#tempFiles.push(path)
        await writeFile(path, Buffer.from(block.source.data, 'base64'), { mode: 0o600 })
        images.push(path)
      }
    }
    return { text: texts.join('\n\n'), images }
  }

  async #runProcess(turn: Turn, text: string, images: string[]): Promise<void> {
    const { command, args, env } = this.#needs
    const resume = this.sessionId ? ['resume', this.sessionId] : []
    const pictures = images.flatMap((path) => ['--image', path])
    const options = { env, mark: createAgentMark() }
    const child = new SupervisedProcess(command, [...args, ...resume, ...pictures], options)
    turn.process = child
    let startFailure: unknown
    let stderr = ''
    child.on('error', (error) => (startFailure = error))
    child.stderr.on('data', (chunk) => (stderr = (stderr + chunk).slice(-MAX_STDERR_LENGTH)))
    child.stdin.end(text)

    for await (const line of createInterface({ input: child.stdout, crlfDelay: Number.POSITIVE_INFINITY })) {
      if (this.#currentTurn === turn) this.#handleEvent(parseEvent(line))
    }
    if (startFailure) throw startFailure
    if (child.exitCode === 0) return
    const reason = child.signalCode ? `signal ${child.signalCode}` : `code ${child.exitCode}`
    throw new Error(`Codex Exec exited with ${reason}: ${stderr}`)
  }

  #handleEvent(event: ThreadEvent): void {
    if (event.type === 'thread.started') {
      this.sessionId = event.thread_id
      this.#needs.storeSessionId(event.thread_id)
    }
    if (event.type === 'item.completed' && event.item.type === 'mcp_tool_call') {
      const { id, server, tool, status, error } = event.item
      logger.info('codex', 'session', `MCP call ${tool}: ${status}`, { id, server, error })
    }
    const mapped = mapCodexEvent(event)
    if (mapped) this.#push(mapped)
  }

  #push(event: CodexEvent): void {
    this.#needs.events.broadcastSdkEvent('sdk.onCodexEvent', { tabId: this.#needs.tabId, event })
  }
}

function parseEvent(line: string): ThreadEvent {
  try {
    return JSON.parse(line)
  } catch (error) {
    throw new Error(`Failed to parse item: ${line}`, { cause: error })
  }
}

const ITEM_PHASES = { 'item.started': 'started', 'item.updated': 'updated', 'item.completed': 'completed' } as const

function mapCodexEvent(event: ThreadEvent): CodexEvent | undefined {
  switch (event.type) {
    case 'thread.started':
      return { type: 'thread-started', threadId: event.thread_id }
    case 'turn.started':
      return { type: 'turn-started' }
    case 'turn.completed':
      return { type: 'turn-completed', usage: event.usage }
    case 'turn.failed':
      return { type: 'turn-failed', message: event.error.message }
    case 'item.started':
    case 'item.updated':
    case 'item.completed':
      return { type: 'item', phase: ITEM_PHASES[event.type], item: event.item }
    case 'error':
      return { type: 'error', message: event.message }
    default:
      return undefined
  }
}
