// Folds the stream events of all tabs outside the store, and publishes the streaming messages once per frame.
import { isArtifactTool } from '@shared/tool-names'
import { getConversation, patchSessionState, setLoading, updateMessages } from '../conversations-store'
import { createFrameBatch } from '../frame-batch'
import { extractJsonStringField } from '../json-string-field'
import { putMessage, withoutPlaceholders } from '../message-list'
import { useArtifactStore } from '../stores/artifact-store'
import { useThinkingStore } from '../stores/thinking-store'
import { useWarmingUpStore } from '../stores/warming-up-store'
import type { StreamEvent } from './sdk-message'
import {
  assembleStreamingMessage,
  createStreamState,
  reduceStreamEvent,
  type StreamBlock,
  type StreamState,
} from './stream-state'

const streams = new Map<string, StreamState>()
/** The title of the artifact that each tab is composing, once it was announced in the status line. */
const artifactTitles = new Map<string, string>()
const drafts = createFrameBatch<StreamState>((tabId, state) => {
  updateMessages(tabId, (messages) => putMessage(messages, assembleStreamingMessage(state)))
})

export function applyStreamEvent(tabId: string, event: StreamEvent, uuid: string): void {
  const open = streams.get(tabId)
  // A request that is retried starts over.
  if (open && event.type === 'message_start') {
    finalizeStream(tabId)
    noteFirstContent(tabId)
    streams.set(tabId, createStreamState(open.uuid))
    return
  }

  const before = open ?? createStreamState(uuid)
  const state = reduceStreamEvent(before, event)
  const block = state.blocks.get(event.index ?? -1)
  if (!block) return
  if (event.type === 'content_block_stop') finishBlock(tabId, block)
  if (state === before) return

  streams.set(tabId, state)
  if (!open) noteFirstContent(tabId)
  const isNewBlock = event.type === 'content_block_start' || before.blocks.size < state.blocks.size
  if (isNewBlock && block.type === 'thinking') useThinkingStore.getState().startThinking(tabId)
  else if (isNewBlock) noteVisibleContent(tabId)

  if (event.delta?.thinking) useThinkingStore.getState().pushThinking(tabId, event.delta.thinking)
  if (isArtifact(block) && block.content) pushArtifact(tabId, block.toolId, block.content)
  if (isNewBlock || block.type !== 'tool_use') drafts.update(tabId, () => state)
}

/**
 * Ends the tab's stream and returns the id of its streaming message. Claude Code sends a finished block before that
 * block's stop event, so the stop's work is done here too.
 */
export function finalizeStream(tabId: string): string | undefined {
  const state = streams.get(tabId)
  for (const block of state?.blocks.values() ?? []) finishBlock(tabId, block)
  drafts.drop(tabId)
  streams.delete(tabId)
  return state?.uuid
}

/** Adds what has arrived to the chat now, not on the next frame. */
export const publishStream = (tabId: string) => drafts.flush(tabId)

/** Ends a stream that no finished message will replace. What has arrived stays in the chat. */
export function breakOffStream(tabId: string): void {
  artifactTitles.delete(tabId)
  publishStream(tabId)
  finalizeStream(tabId)
}

export function noteFirstContent(tabId: string): void {
  updateMessages(tabId, withoutPlaceholders)
  if (getConversation(tabId).sessionState.apiRetry) patchSessionState(tabId, { apiRetry: null })
}

export function noteVisibleContent(tabId: string): void {
  setLoading(tabId, false)
  useWarmingUpStore.getState().clearWarmingUp(tabId)
}

function isArtifact(block: StreamBlock): block is StreamBlock & { toolId: string } {
  return Boolean(block.toolId) && isArtifactTool(block.toolName ?? '')
}

function pushArtifact(tabId: string, artifactId: string, json: string): void {
  useArtifactStore.getState().pushArtifact(tabId, artifactId, json)
  const title = artifactTitles.has(tabId) ? undefined : extractJsonStringField(json, 'title')
  if (!title) return
  artifactTitles.set(tabId, title)
  WindowBridge.updateTabStatus(tabId, `Composing ${title}`)
}

function finishBlock(tabId: string, block: StreamBlock): void {
  if (block.type === 'thinking') useThinkingStore.getState().completeThinking(tabId)
  if (!isArtifact(block)) return
  useArtifactStore.getState().completeArtifact(tabId, block.toolId)
  // The announced title may have been only the first few characters.
  if (artifactTitles.delete(tabId)) {
    WindowBridge.updateTabStatus(tabId, `Composed — ${extractJsonStringField(block.content, 'title')}`)
  }
}
