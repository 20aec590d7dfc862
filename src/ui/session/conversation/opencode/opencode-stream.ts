// Folds OpenCode's events outside the store, and publishes the changed messages once per frame.
import type { OpenCodeEvent } from '@shared/agent-sessions'
import { isArtifactTool, isFileWritingTool } from '@shared/tool-names'
import { useFileWritersStore } from '@ui/project'
import { type ChatMessage, type ChatToolCall, createNoAnswerMessage } from '../chat-message'
import { noteFirstContent, noteVisibleContent } from '../claude/stream-accumulator'
import { editedFileOf, showEditedFile } from '../claude/tool-effects'
import { getConversation, patchConversation } from '../conversations-store'
import { createFrameBatch } from '../frame-batch'
import { useArtifactStore } from '../stores/artifact-store'
import { convertAssistantParts, convertUserParts } from './convert-parts'
import { createOpenCodeState, type OpenCodeSessionState, reduceOpenCodeEvent } from './opencode-state'

interface Stream {
  sessionId: string
  state: OpenCodeSessionState
  /** The newest message of the agent. */
  latestId?: string
  /** The user's messages as typed, by the id of the server's copy, which has the text of mentioned files inserted. */
  typed: Map<string, ChatMessage>
  /** The chat's copy of each message, by its id. */
  published: Map<string, ChatMessage>
  fallback?: ReturnType<typeof setTimeout>
}

/** A hidden window gets no frames. Its parts would stay stale, and lose their deltas. */
const HIDDEN_FLUSH_MS = 100

const streams = new Map<string, Stream>()
const frames = createFrameBatch<Stream>(publish)

export function foldOpenCodeEvent(tabId: string, sessionId: string, event: OpenCodeEvent): void {
  let stream = streams.get(tabId)
  if (stream?.sessionId !== sessionId) {
    flushOpenCodeStream(tabId)
    stream = { sessionId, state: createOpenCodeState(), typed: new Map(), published: new Map() }
    streams.set(tabId, stream)
  }
  if (event.type === 'message-updated' && !stream.state.messages.has(event.message.id)) {
    if (event.message.role === 'user') matchTyped(tabId, stream, event.message.id)
    else {
      if (stream.latestId) stream.state.changedIds.add(stream.latestId)
      stream.latestId = event.message.id
    }
  }
  reduceOpenCodeEvent(stream.state, event)
  schedule(tabId, stream)
}

export function flushOpenCodeStream(tabId: string): void {
  frames.flush(tabId)
}

/** Publishes the newest message again, since its look depends on whether a turn is running. */
export function redrawLatestMessage(tabId: string): void {
  const stream = streams.get(tabId)
  if (!stream?.latestId) return
  stream.state.changedIds.add(stream.latestId)
  publish(tabId, stream)
}

export function forgetOpenCodeStream(tabId: string): void {
  frames.drop(tabId)
  clearTimeout(streams.get(tabId)?.fallback)
  streams.delete(tabId)
}

function schedule(tabId: string, stream: Stream): void {
  frames.update(tabId, () => stream)
  stream.fallback ??= setTimeout(flushOpenCodeStream, HIDDEN_FLUSH_MS, tabId)
}

/** Messages reach the server in the order typed, and it reports each at once. */
function matchTyped(tabId: string, { typed }: Stream, serverId: string): void {
  const matched = new Set(typed.values())
  const waiting = getConversation(tabId).messages.find((each) => each.id.startsWith('user-') && !matched.has(each))
  if (waiting) typed.set(serverId, waiting)
}

function publish(tabId: string, stream: Stream): void {
  const { state, published } = stream
  clearTimeout(stream.fallback)
  stream.fallback = undefined
  const { messages: before, isTurnRunning } = getConversation(tabId)
  const changed = [...state.changedIds]
    .flatMap((id) => [convert(stream, id, isTurnRunning), describeSilentEnd(state, id)])
    .filter((message) => message !== undefined)
  state.changedIds.clear()
  state.stalePartIds.clear()
  if (changed.length === 0) return

  const messages = [...before]
  const changedCalls: ChatToolCall[] = []
  for (const message of changed) {
    const earlier = published.get(message.id)
    // A replay brings thousands of new messages, which are not searched for.
    const index = earlier || message.role === 'user' ? messages.findLastIndex(({ id }) => id === message.id) : -1
    messages[index < 0 ? messages.length : index] = message
    published.set(message.id, message)
    changedCalls.push(...(message.toolCalls ?? []).filter((call, at) => hasChanged(call, earlier?.toolCalls?.[at])))
  }
  const endedAt = isTurnRunning ? undefined : lastEndIn(stream)
  patchConversation(tabId, { messages, ...(endedAt && { restingSince: new Date(endedAt).toISOString() }) })
  if (changed.every(({ role }) => role === 'user')) return
  noteFirstContent(tabId)
  noteVisibleContent(tabId)
  applyToolEffects(tabId, changedCalls)
}

/** The time at which the agent finished the latest piece of its latest message. */
function lastEndIn({ state, latestId = '' }: Stream): number | undefined {
  const parts = [...(state.parts.get(latestId)?.values() ?? [])]
  return parts.map((part) => part.time?.end ?? part.state?.time?.end).findLast(Boolean)
}

function convert({ state, typed, latestId }: Stream, id: string, isTurnRunning: boolean): ChatMessage | undefined {
  const { role, summary } = state.messages.get(id) ?? {}
  // Like Claude Code's, the summary is for the model.
  if (!role || summary) return undefined
  const parts = [...(state.parts.get(id)?.values() ?? [])]
  if (role !== 'user') return convertAssistantParts(id, parts, isTurnRunning && id === latestId)
  const ids = [...state.messages.keys()]
  if (repeatsPrompt(state, ids, id)) return undefined
  return typed.get(id) ?? convertUserParts(id, parts, id === ids[0])
}

/** The line after the message with which the model has ended the latest turn, without having written or done anything. */
function describeSilentEnd({ messages, parts }: OpenCodeSessionState, id: string): ChatMessage | undefined {
  const partsOf = (each: string) => [...(parts.get(each)?.values() ?? [])]
  const isAnswer = (each: string) =>
    partsOf(each).some(({ type, text }) => type === 'tool' || (type === 'text' && text?.trim()))
  const end = partsOf(id).find(({ type }) => type === 'step-finish')
  // After a step with another reason, the server asks the model again or reports an error.
  if (end?.reason !== 'stop' && end?.reason !== 'length') return undefined
  const ids = [...messages.keys()]
  // The turn is no longer the latest when the user has sent the next message before its end.
  const latestTurn = ids.slice(ids.findLastIndex((each) => messages.get(each)?.role === 'user') + 1)
  if (messages.get(id)?.summary || !latestTurn.includes(id) || latestTurn.some(isAnswer)) return undefined
  return { ...createNoAnswerMessage(), id: `${id}-unanswered` }
}

/** When a conversation has become too long, OpenCode repeats the user's last message after the summary. */
function repeatsPrompt({ messages, parts }: OpenCodeSessionState, ids: string[], id: string): boolean {
  const textOf = (each: string) => [...(parts.get(each)?.values() ?? [])].map(({ text }) => text ?? '').join('\n')
  const before = ids.slice(0, ids.indexOf(id))
  if (!messages.get(before.at(-1) ?? '')?.summary) return false
  return textOf(id) === textOf(before.findLast((each) => messages.get(each)?.role === 'user' && textOf(each)) ?? '')
}

/** The input of a call arrives whole, after the call itself. */
function hasChanged(call: ChatToolCall, before: ChatToolCall | undefined): boolean {
  return call.status !== before?.status || Object.keys(call.input).length !== Object.keys(before.input).length
}

function applyToolEffects(tabId: string, calls: ChatToolCall[]): void {
  const { pushArtifact, completeArtifact } = useArtifactStore.getState()
  for (const { id, name, input, status } of calls) {
    if (!isArtifactTool(name) || Object.keys(input).length === 0) continue
    pushArtifact(tabId, id, JSON.stringify(input))
    if (status !== 'in-progress') completeArtifact(tabId, id)
  }
  if (calls.some(({ name }) => isFileWritingTool(name))) useFileWritersStore.getState().recordWrite(tabId)
  const path = editedFileOf(calls)
  if (path) showEditedFile(tabId, path)
}
