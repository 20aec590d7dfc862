import { rm, stat } from 'node:fs/promises'
import { setTimeout as sleep } from 'node:timers/promises'
import { stripVTControlCharacters } from 'node:util'
import { transcriptPathOf } from '@main/core/environment/claude-paths'
import { logger } from '@main/core/logging/logger'
import type { TerminalAgentStatus } from '@shared/agent-sessions'
import { type MessageWithImages, type PtySpawnRequest, withoutControlCharacters } from '@shared/terminals'
import type { TurnEvent } from '../sessions/record-turn'
import { type SessionEvents, toReplayBatch } from '../sessions/session-events'
import { decideNextTurn, type ResumedConversation } from '../start/next-turn'
import {
  awaitsAnswer,
  endsWithFinishedTurn,
  isInterruption,
  loadArtifactReplayMessages,
  loadReplayMessages,
  type TranscriptRecord,
} from '../transcripts/claude-transcript'
import { JsonlTailer } from '../transcripts/jsonl-tailer'
import { mentionImages, removePastedImages, savePastedImages } from './pasted-images'
import { type SessionPoller, type SessionSighting, startSessionPoller } from './session-poller'
import type { TerminalProcess } from './terminal-process'

interface TerminalAgentNeeds {
  events: SessionEvents
  onSessionId(sessionId: string): void
  onStatus(status: TerminalAgentStatus): void
}

/** Claude Code takes a carriage return that arrives together with the text for a part of it. */
const SUBMIT_DELAY_MS = 200
const UNCONFIRMED_TIMEOUT_MS = 20_000
/** The hints under Claude Code's prompt. It draws blanks as cursor movements. */
const PROMPT_HINT = /\?\s*for\s*shortcuts|shift\+tab\s*to\s*cycle/
const IMAGE_LIFETIME_MS = 30_000

/** On a busy machine, a turn begins a second or two after its message was submitted. */
const TURN_START_TIMEOUT_MS = 6000
const MAX_ENTERS = 3
/** Ctrl+S: Claude Code puts the text in its prompt aside, and brings it back after the next message. */
const STASH_PROMPT = '\x13'

const TRANSCRIPT_DELAY_MS = 1000
const TURN_EVENTS = { busy: 'working', waiting: 'asking', idle: 'finished', shell: 'finished' } as const
const isAtRest = (status: TerminalAgentStatus) => status === 'idle' || status === 'shell'

/** The Claude Code in a tab's terminal: finds its session, mirrors its transcript to windows, and types messages. */
export class TerminalAgent {
  readonly isHeadless: boolean
  sessionId: string | undefined
  readonly #request: PtySpawnRequest
  readonly #needs: TerminalAgentNeeds
  readonly #startedAt = Date.now()
  #terminal: TerminalProcess | undefined
  #tailer: JsonlTailer | undefined
  #poller: SessionPoller | undefined
  #status: TerminalAgentStatus = 'starting'
  #statusUpdatedAt: number | undefined
  #typing = Promise.resolve()
  /** Messages that have not begun a turn yet. */
  #pendingMessages = 0
  #isStopped = false
  /** The end of a resumed conversation. */
  #lastMessages: TranscriptRecord[] = []
  #hasAnswered = false
  /** The last message in the transcript since this start. */
  #lastMessage: TranscriptRecord | undefined
  #hasSubmitted = false

  constructor(request: PtySpawnRequest, needs: TerminalAgentNeeds) {
    this.#request = request
    this.#needs = needs
    this.isHeadless = request.shellType === 'CLAUDE_HEADLESS_PTY'
    this.sessionId = request.resumeSessionId
  }

  /** An agent that is about to get a message is not at rest, and must not be marked as waiting for the user. */
  get status(): TerminalAgentStatus {
    return isAtRest(this.#status) && this.#pendingMessages > 0 ? 'busy' : this.#status
  }

  /** Whether it has taken up its task. One whose transcript stays in a sandbox is taken to have, once it was told. */
  get hasBegun(): boolean {
    return this.#hasAnswered || (!this.sessionId && this.#hasSubmitted)
  }

  /**
   * For an exit before the first answer: whether the user has left Claude Code while it worked. It is noted as a stop, or
   * the next start of Ivra would begin the task anew.
   */
  noteLeft(): boolean {
    if (this.#hasSubmitted) this.#needs.events.noteTurn(this.#request.tabId, 'stopped')
    return this.#hasSubmitted
  }

  /** Sends a resumed session's earlier conversation. Call it before the program starts to add to the transcript. */
  async replay(): Promise<void> {
    const { tabId, cwd, resumeSessionId } = this.#request
    if (!resumeSessionId) return
    const path = await transcriptPathOf(cwd, resumeSessionId)
    const { size } = await stat(path).catch(() => ({ size: 0 }))
    const records = await (this.isHeadless ? loadReplayMessages(path) : loadArtifactReplayMessages(path))
    this.#lastMessages = await loadReplayMessages(path, 2)
    this.#mirror(path, size)
    if (records.length === 0) return
    const batch = toReplayBatch(tabId, records)
    if (this.isHeadless) this.#needs.events.broadcastSdkEvent('sdk.onMessage', batch)
    else this.#needs.events.broadcastSdkEvent('sdk.onArtifactReplay', { tabId, messages: batch.messages })
  }

  follow(terminal: TerminalProcess): void {
    this.#terminal = terminal
    this.#poller = startSessionPoller({
      pid: terminal.pid,
      cwd: this.#request.cwd,
      showsPrompt: () => this.#showsPrompt(),
      report: (sighting) => this.#notice(sighting),
    })
    this.#needs.onStatus(this.status)
  }

  /** Tells a resumed agent to finish a turn that was cut off, or the user that it was. */
  takeUpTurn(facts: Pick<ResumedConversation, 'role' | 'turn' | 'isGivenMore'>): void {
    const { resumeSessionId, tabId } = this.#request
    if (!resumeSessionId) return
    const last = this.#lastMessages
    const { prompt, notice } = decideNextTurn({
      ...facts,
      isFinished: endsWithFinishedTurn(last, facts.turn),
      isCutOff: awaitsAnswer(last) || last.at(-1)?.message?.stop_reason === 'tool_use',
    })
    // The agent's status shows that it awaits the user.
    if (notice === 'turn_cut_off') this.#needs.events.queueMessage(tabId, { type: notice })
    if (!prompt) return
    this.submit({ text: prompt, images: [] }).catch((error) =>
      logger.warn('terminal', 'session', 'Did not go on', error),
    )
  }

  /** The conversation as far as it has been mirrored. */
  async loadMirrored(): Promise<TranscriptRecord[]> {
    return this.#tailer ? loadReplayMessages(this.#tailer.path, undefined, this.#tailer.offset) : []
  }

  /**
   * Types a message after the earlier ones, once Claude Code shows its prompt. Resolves when the message has begun a turn,
   * and fails when it has not.
   */
  submit(message: MessageWithImages): Promise<void> {
    this.#countPending(1)
    const submitted = this.#typing.then(() => this.#type(message)).finally(() => this.#countPending(-1))
    this.#typing = submitted.catch(() => {})
    return submitted
  }

  /** Sends the transcript's last records. */
  async stop(): Promise<void> {
    const { cwd, tabId } = this.#request
    this.#isStopped = true
    this.#poller?.stop()
    await Promise.all([this.#tailer?.stop(), removePastedImages(cwd, tabId).catch(() => {})])
    this.#needs.events.flush(tabId)
  }

  #countPending(change: number): void {
    this.#pendingMessages += change
    if (isAtRest(this.#status)) this.#needs.onStatus(this.status)
  }

  async #type({ text, images }: MessageWithImages): Promise<void> {
    const { cwd, tabId } = this.#request
    await this.#waitForPrompt()
    const paths = savePastedImages(cwd, tabId, images)
    const typed = withoutControlCharacters(paths.length > 0 ? mentionImages(paths, text) : text)
    // After a leading "!", Claude Code would run the message as a shell command.
    const message = typed.replace(/^!/, ' !')
    // The prompt may hold a draft, or a message that was stopped before its first answer.
    this.#terminal?.write(STASH_PROMPT + asPastes(message))
    await sleep(SUBMIT_DELAY_MS)
    await this.#pressEnter(message)
    if (paths.length > 0) void this.#removeWhenRead(paths)
  }

  /** Claude Code takes an Enter that it reads too early for a part of the text, and the message stays in its prompt. */
  async #pressEnter(message: string): Promise<void> {
    for (let count = 1; count <= MAX_ENTERS; count++) {
      await this.#waitForPrompt()
      const wasAtRest = isAtRest(this.#status)
      const before = this.#statusUpdatedAt
      this.#terminal?.write('\r')
      this.#hasSubmitted = true
      await sleep(SUBMIT_DELAY_MS)
      // Many slash commands begin no turn, and another Enter could choose something in their dialogs.
      if (!wasAtRest || !before || message.startsWith('/')) return
      const deadline = Date.now() + TURN_START_TIMEOUT_MS
      while (this.#statusUpdatedAt === before && Date.now() < deadline && !this.#isStopped) {
        await sleep(100)
        await this.#poller?.look()
      }
      if (this.#statusUpdatedAt !== before || this.#isStopped) return
      logger.warn('terminal', 'session', `A message has begun no turn (tabId=${this.#request.tabId}, Enter ${count})`)
    }
    throw new Error('Claude Code has not taken it up.')
  }

  #notice({ sessionId, status, statusUpdatedAt }: SessionSighting): void {
    if (sessionId !== this.sessionId) {
      logger.info('terminal', 'session', `Found session ${sessionId} (tabId=${this.#request.tabId})`)
      this.sessionId = sessionId
      this.#needs.onSessionId(sessionId)
      transcriptPathOf(this.#request.cwd, sessionId).then(
        (path) => this.#mirror(path, 0),
        (error) => logger.error('terminal', 'session', 'JsonlTailer start failed', error),
      )
    }
    this.#status = status
    this.#statusUpdatedAt = statusUpdatedAt
    this.#needs.onStatus(this.status)
    void this.#noteTurn(status)
  }

  async #noteTurn(status: TerminalAgentStatus): Promise<void> {
    // The transcript is read with a delay, and each of its answers counts as work.
    if (status !== 'busy') await sleep(TRANSCRIPT_DELAY_MS, undefined, { ref: false })
    if (this.#isStopped || status !== this.#status || status === 'starting') return
    const event = TURN_EVENTS[status]
    const note = (noted: TurnEvent) => this.#needs.events.noteTurn(this.#request.tabId, noted)
    if (event !== 'finished') return note(event)
    // The user has stopped the turn before the first word of an answer.
    if (this.#lastMessage && awaitsAnswer([this.#lastMessage]) && this.#pendingMessages === 0) note('stopped')
    // A resumed agent is idle at first, and its earlier turn still cut off.
    else if (this.#hasAnswered) note('finished')
  }

  #mirror(path: string, offset: number): void {
    if (this.#isStopped) return
    void this.#tailer?.stop()
    this.#tailer = new JsonlTailer(path, offset, (record) => {
      this.#hasAnswered ||= record.type === 'assistant'
      this.#lastMessage = record
      this.#needs.events.queueMessage(this.#request.tabId, record)
      if (isInterruption(record)) this.#needs.events.noteTurn(this.#request.tabId, 'stopped')
    })
  }

  /** Enter must never reach a dialog: it would allow a tool, or choose "No, exit" on the trust screen. */
  async #waitForPrompt(): Promise<void> {
    while (!this.#isStopped) {
      await this.#poller?.look()
      if (this.#status !== 'starting' && this.#status !== 'waiting') return
      const isOverdue = this.#status === 'starting' && Date.now() - this.#startedAt > UNCONFIRMED_TIMEOUT_MS
      if (isOverdue && this.#showsPrompt()) return
      await sleep(isOverdue || this.#status === 'waiting' ? 500 : 100)
    }
    throw new Error('The terminal has ended.')
  }

  #showsPrompt(): boolean {
    return PROMPT_HINT.test(stripVTControlCharacters(this.#terminal?.readOutput().slice(-4096) ?? ''))
  }

  /** A message that was typed during a turn is read when that turn is over. */
  async #removeWhenRead(paths: string[]): Promise<void> {
    do await sleep(IMAGE_LIFETIME_MS, undefined, { ref: false })
    while (!this.#isStopped && (this.#status === 'busy' || this.#status === 'waiting'))
    await Promise.allSettled(paths.map((path) => rm(path)))
  }
}

/**
 * Pasted line breaks do not submit a message. It goes in short pieces, because Claude Code marks a long paste as foreign
 * text, whose instructions the model is told not to follow.
 */
function asPastes(message: string): string {
  return message.replace(/[^\n]{1,400}\n?|\n/gu, '\x1b[200~$&\x1b[201~')
}
