/*
 * Finds the rollout of a Codex thread and turns it into the events that a live session sends. One
 * pass over the lines collects artifacts by id and, separately, what was said in the open turn. A
 * turn is held back until it completes or the file ends, because the user's input goes before the
 * event that starts the turn. Both the older and the current record formats end up in the same
 * shapes.
 */
import { stat } from 'node:fs/promises'
import { basename } from 'node:path'
import { listRollouts } from '@main/core/environment/codex-paths'
import { readJsonLines } from '@main/core/files/json-lines'
import { logger } from '@main/core/logging/logger'
import type { CodexEvent } from '@shared/agent-sessions'
import { errorMessageOf } from '@shared/error-message'
import { isArtifactTool } from '@shared/tool-names'

interface RolloutRecord {
  type?: string
  thread_id?: string
  payload?: Payload
  item?: { type?: string; id?: string; tool?: string; args?: unknown }
}

interface Payload {
  type?: string
  id?: string
  message?: string
  text?: string
  call_id?: string
  arguments?: string
  item?: {
    type?: string
    id?: string
    content?: { text?: string }[]
    summary_text?: string | string[]
    tool?: string
    arguments?: unknown
  }
}

type Utterance = { type: 'user' | 'agent_message' | 'reasoning'; text: string | undefined }
type Artifact = { id: string; input: unknown }

/**
 * The header is looked for in this many lines at most, so a long rollout is not read to its end
 * for nothing.
 */
const HEADER_LINES = 10

/**
 * A file name that contains the id settles the search, and the latest modified file wins if there
 * are several. Only without such a name are the files opened, one after another, until a header
 * matches.
 */
export async function findRolloutByThreadId(id: string, root: string): Promise<string | undefined> {
  const paths = await listRollouts(root)
  const named = await Promise.all(
    paths
      .filter((path) => basename(path).includes(id))
      .map(async (path) => ({ path, time: (await stat(path)).mtimeMs })),
  )
  if (named.length > 0) return named.sort((a, b) => b.time - a.time)[0]?.path
  for (const path of paths) if (await hasHeaderOf(path, id)) return path
  return undefined
}

/** A thread's turns as the events of a live session, and the artifacts that it has composed. */
export async function loadRolloutReplay(path: string): Promise<{ replayEvents: CodexEvent[]; artifacts: Artifact[] }> {
  const replayEvents: CodexEvent[] = []
  // One call is recorded both as the model's request and as a completed item.
  const artifacts = new Map<string, unknown>()
  let threadId: string | undefined
  let turn: Utterance[] | undefined

  for await (const { record } of readJsonLines<RolloutRecord>(path)) {
    if (!record) continue
    const artifact = artifactOf(record)
    // A later record with the same id replaces the input but keeps the artifact's place in the
    // order.
    if (artifact) artifacts.set(artifact.id, artifact.input)
    // The first id found stays, even if more such records follow.
    if (record.type === 'session_meta') threadId ??= record.payload?.id
    if (record.type !== 'event_msg' || !record.payload) continue

    if (record.payload.type === 'task_started') turn = []
    else if (record.payload.type === 'task_complete' && turn) {
      // The rollout's usage is not read here, so the counts are zero.
      replayEvents.push(...eventsOf(turn), { type: 'turn-completed', usage: { input_tokens: 0, output_tokens: 0 } })
      // With no open turn, anything said before the next "task_started" is ignored.
      turn = undefined
    } else turn?.push(...utteranceOf(record.payload))
  }
  // The file ended within a turn. What was said is shown, but no "turn-completed" follows.
  if (turn?.length) replayEvents.push(...eventsOf(turn))
  if (threadId) replayEvents.unshift({ type: 'thread-started', threadId })
  return { replayEvents, artifacts: [...artifacts].map(([id, input]) => ({ id, input })) }
}

/**
 * A file that cannot be read counts as no match, so the search goes on with the next one.
 */
async function hasHeaderOf(path: string, threadId: string): Promise<boolean> {
  let count = 0
  try {
    for await (const { record } of readJsonLines<RolloutRecord>(path)) {
      if (record?.type === 'session_header' && record.thread_id === threadId) return true
      // Counted after the comparison, so the tenth line is still examined.
      if (++count === HEADER_LINES) break
    }
  } catch (error) {
    logger.debug('codex', 'rolloutScan', `Failed to scan ${path}: ${errorMessageOf(error)}`)
  }
  return false
}

/** Older versions of Codex write the first three events, current ones completed items. */
function utteranceOf({ type, message, text, item }: Payload): Utterance[] {
  // A function, so that the pieces are joined only for the items that need it.
  const content = () => item?.content?.map((piece) => piece.text ?? '').join('')
  // For a completed item, the item's own type decides. Unknown types add nothing to the turn.
  switch (type === 'item_completed' ? item?.type : type) {
    case 'user_message':
      return [{ type: 'user', text: message }]
    case 'agent_message':
      return [{ type: 'agent_message', text: message }]
    case 'agent_reasoning':
      return [{ type: 'reasoning', text }]
    case 'UserMessage':
      return [{ type: 'user', text: content() }]
    case 'AgentMessage':
      return [{ type: 'agent_message', text: content() }]
    case 'Reasoning':
      // The summary may be one string, a list or absent. An absent one gives an empty text, which
      // eventsOf leaves out.
      return [{ type: 'reasoning', text: [item?.summary_text ?? []].flat().join('\n') }]
    default:
      return []
  }
}

/**
 * Puts the user's input first, then the start of the turn, then the items in their order. For
 * "<system>…</system>\n\nHello", the part after the closing tag is trimmed to "Hello". A text
 * without the tag is used whole, and an empty one gives no input event.
 */
function eventsOf(turn: Utterance[]): CodexEvent[] {
  const sent = turn.find(({ type }) => type === 'user')?.text ?? ''
  // The first turn begins with the system prompt.
  const typed = (sent.split('</system>')[1] ?? sent).trim()
  const items = turn.flatMap(({ type, text }): CodexEvent[] => {
    if (type === 'user' || !text) return []
    // The rollout's utterances carry no id, so one is derived from the text and stays the same on
    // each replay.
    const id = `replay-${type === 'reasoning' ? type : 'agent'}-${hashOf(text)}`
    return [{ type: 'item', phase: 'completed', item: { id, type, text } }]
  })
  return [...(typed ? [{ type: 'user-input', text: typed } as const] : []), { type: 'turn-started' }, ...items]
}

function hashOf(text: string): string {
  let hash = 0
  // "| 0" keeps the number within 32 signed bits. The result can be negative, hence the absolute
  // value below, which keeps a minus sign out of the id.
  for (let at = 0; at < Math.min(text.length, 64); at++) hash = (hash * 31 + text.charCodeAt(at)) | 0
  return Math.abs(hash).toString(36)
}

/**
 * Reads three forms of a call: a completed item, an older response item, and a function call whose
 * arguments are JSON text. Without an id or an input there is no artifact.
 */
function artifactOf({ type, payload, item }: RolloutRecord): Artifact | undefined {
  const of = (id: string | undefined, input: unknown) => (id && input ? { id, input } : undefined)
  const completed = payload?.type === 'item_completed' ? payload.item : undefined
  if (completed?.type === 'McpToolCall' && isArtifactTool(completed.tool ?? '')) {
    return of(completed.id, completed.arguments)
  }
  if (type !== 'response_item') return undefined
  if (item?.type === 'mcp_tool_call' && isArtifactTool(item.tool ?? '')) return of(item.id, item.args)
  if (payload?.type !== 'function_call') return undefined
  try {
    const input = JSON.parse(payload.arguments ?? '')
    // The tool's name is not consulted here: arguments with both a title and content mark an
    // artifact. Missing or malformed JSON throws, as does "in" on a value that is no object, and
    // both end in the catch.
    return 'title' in input && 'content' in input ? of(payload.call_id ?? payload.id, input) : undefined
  } catch {
    return undefined
  }
}
