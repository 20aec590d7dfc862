import { appendFile, copyFile, truncate } from 'node:fs/promises'
import { readJsonLines } from '@main/core/files/json-lines'
import type { AskedRun } from '@shared/launch-params'
import { isArtifactTool } from '@shared/tool-names'

/** A line of a transcript, as far as it is read here. */
export interface TranscriptRecord {
  type: string
  uuid?: string
  /** Messages that waited for the end of a turn are written as one, under the last one's id. */
  mergedSendUuids?: string[]
  isMeta?: boolean
  isCompactSummary?: boolean
  message?: { role?: string; content?: unknown; stop_reason?: string | null }
  /** Set on a replay's first message when earlier ones were left out. */
  isCutOff?: boolean
  timestamp?: string
  /** On "attachment" lines, which follow the prompt that mentioned the file. */
  attachment?: Attachment
}

interface Attachment {
  /** The id of a message that was sent while the agent worked, and reached it within that turn. */
  source_uuid?: string
  /** The message's text. Tasks in the background report in the same way, with another mode. */
  prompt?: unknown
  commandMode?: string
  filename?: string
  content?: { type?: string; file?: { base64?: string; type?: string } }
}

interface Block {
  type?: string
  id?: string
  name?: string
  text?: string
  tool_use_id?: string
  is_error?: boolean
}

const MAX_RECENT_RECORDS = 200

/**
 * The latest messages of a conversation up to the byte `upTo`, and the artifacts of all of it. Empty when the file
 * cannot be read.
 */
export async function loadReplayMessages(
  path: string,
  maxRecent = MAX_RECENT_RECORDS,
  upTo = Number.POSITIVE_INFINITY,
): Promise<TranscriptRecord[]> {
  const artifactIds = new Set<string | undefined>()
  const earlierArtifacts: TranscriptRecord[] = []
  const recent: TranscriptRecord[] = []
  let isCutOff = false
  const belongsToArtifact = (record: TranscriptRecord) =>
    toolCallsOf(record).some(({ id }) => artifactIds.has(id)) ||
    toolResultsOf(record).some(({ tool_use_id }) => artifactIds.has(tool_use_id))

  try {
    for await (const { record: line, end } of readJsonLines<TranscriptRecord>(path)) {
      if (end > upTo) break
      if (line?.attachment) embedPicture(recent.at(-1), line.attachment)
      const record = line?.attachment ? toUserMessage(line.attachment) : line
      if (!record || !isChatMessage(record)) continue
      for (const { id, name } of toolCallsOf(record)) {
        if (id && typeof name === 'string' && isArtifactTool(name)) artifactIds.add(id)
      }
      recent.push(record)
      const dropped = recent.length > maxRecent ? recent.shift() : undefined
      if (dropped && belongsToArtifact(dropped)) earlierArtifacts.push(dropped)
      else if (dropped) isCutOff = true
    }
  } catch {
    return []
  }
  const [first, ...others] = [...earlierArtifacts, ...recent]
  return first ? [isCutOff ? { ...first, isCutOff } : first, ...others] : []
}

/**
 * Whether Claude Code can resume from the file. It deletes old transcripts, and when it is killed at its start it leaves
 * one without messages.
 */
export async function holdsConversation(path: string): Promise<boolean> {
  try {
    for await (const { record } of readJsonLines<TranscriptRecord>(path)) {
      if (record?.type === 'user' || record?.type === 'assistant') return true
    }
  } catch {} // Claude Code cannot read it either.
  return false
}

/** Whether the agent has answered anything. */
export async function holdsAnswer(path: string): Promise<boolean> {
  try {
    for await (const { record } of readJsonLines<TranscriptRecord>(path)) if (record?.type === 'assistant') return true
  } catch {} // Claude Code cannot read it either.
  return false
}

/** The ids of the messages that have reached the agent. Empty when the file cannot be read. */
export async function findReceivedMessages(path: string): Promise<Set<string>> {
  const ids = new Set<string>()
  try {
    for await (const { record } of readJsonLines<TranscriptRecord>(path)) {
      const { type, uuid, mergedSendUuids = [], attachment } = record ?? {}
      for (const id of [type === 'user' && uuid, attachment?.source_uuid, ...mergedSendUuids]) if (id) ids.add(id)
    }
  } catch {} // Claude Code cannot read it either.
  return ids
}

/** Whether a text was among the messages that have reached the agent. */
export async function hasReceivedText(path: string, text: string): Promise<boolean> {
  try {
    for await (const { record } of readJsonLines<TranscriptRecord>(path)) {
      if (record?.attachment?.source_uuid && JSON.stringify(record.attachment).includes(text)) return true
      const content = record?.type === 'user' ? record.message?.content : undefined
      const texts =
        typeof content === 'string' ? [content] : blocksOf(record ?? { type: '' }, 'user').map((b) => b.text)
      if (texts.some((one) => one?.includes(text))) return true
    }
  } catch {} // Claude Code cannot read it either.
  return false
}

/**
 * Whether the agent still has to react to the last message. Claude Code also writes its own commands and their output as
 * the user's, and an agent that has ended its session writes nothing more.
 */
export function awaitsAnswer(records: TranscriptRecord[]): boolean {
  const last = records.at(-1)
  const content = last?.message?.content
  const isOfCommand = typeof content === 'string' && content.startsWith('<')
  return last?.type === 'user' && !isOfCommand && !endsWithEndOfSession(records)
}

function endsWithEndOfSession(records: TranscriptRecord[]): boolean {
  const results = records.slice(-1).flatMap(toolResultsOf)
  const ending = records.flatMap(toolCallsOf).findLast(({ name }) => name?.endsWith('im_finished_ivra'))
  return results.some(({ tool_use_id, is_error }) => tool_use_id === ending?.id && !is_error)
}

/**
 * Whether the agent had ended its last turn by itself. One that failed or was interrupted has another last message.
 * `turn`: what the agent was doing when Ivra ended.
 */
export function endsWithFinishedTurn(messages: TranscriptRecord[], turn: AskedRun['turn']): boolean {
  const last = messages.at(-1)
  const reason = last?.message?.stop_reason
  // Versions of Claude Code from early 2026 write null here, also when the agent goes on after this message.
  const isUnknown = last?.type === 'assistant' && reason === null && toolCallsOf(last).length === 0
  return reason === 'end_turn' || (isUnknown && !turn)
}

/** Whether the user has stopped the turn in Claude Code's own screen. Nothing is written before the first answer. */
export function isInterruption(record: TranscriptRecord): boolean {
  return blocksOf(record, 'user').some(({ text }) => text?.startsWith('[Request interrupted by user'))
}

/** The tool calls that have no result yet. */
export function openCallsIn(records: TranscriptRecord[]): Block[] {
  const answered = new Set(records.flatMap(toolResultsOf).map(({ tool_use_id }) => tool_use_id))
  return records.flatMap(toolCallsOf).filter(({ id }) => !answered.has(id))
}

/** The user's message that an attachment holds, if it does. */
function toUserMessage({ source_uuid, prompt, commandMode }: Attachment): TranscriptRecord | undefined {
  if (!source_uuid || !prompt || commandMode !== 'prompt') return undefined
  return { type: 'user', uuid: source_uuid, message: { role: 'user', content: prompt } }
}

/** A terminal takes a picture as the mention of a temporary file. This puts the picture in place of that mention. */
function embedPicture(prompt: TranscriptRecord | undefined, { filename, content }: Attachment): void {
  if (prompt?.type !== 'user' || !prompt.message || content?.type !== 'image' || !content.file) return
  const sent = prompt.message.content
  const [first, ...others] = typeof sent === 'string' ? [{ type: 'text', text: sent }] : blocksOf(prompt, 'user')
  const mention = [`@${filename} `, `@"${filename}" `].find((form) => first?.text?.includes(form))
  if (!mention) return
  const picture = { type: 'image', source: { media_type: content.file.type, data: content.file.base64 } }
  prompt.message.content = [{ ...first, text: first?.text?.replace(mention, '') }, ...others, picture]
}

/** Only the calls of artifact tools, and their results. */
export const loadArtifactReplayMessages = (path: string) => loadReplayMessages(path, 0)

/**
 * Cuts a transcript back to the last line at which every tool call had its result, and keeps the whole file as ".bak".
 * Claude Code's account of the costs stays, since the resumed session continues from it. The session's process must have
 * ended. `beforeCut` can still read the whole file.
 */
export async function scrubDanglingToolUses(path: string, beforeCut?: () => Promise<unknown>) {
  const openCalls = new Set<string | undefined>()
  let originalLines = 0
  let finalLines = 0
  let cleanLength = 0
  let lastTime: string | undefined
  let cutAccount: TranscriptRecord | undefined
  for await (const { record, end } of readJsonLines<TranscriptRecord>(path)) {
    originalLines++
    lastTime = record?.timestamp ?? lastTime
    // The line has no time of its own, and the lines that tell it are cut off.
    if (record?.type === 'cost-state') cutAccount = { ...record, timestamp: lastTime }
    for (const { id } of record ? toolCallsOf(record) : []) openCalls.add(id)
    for (const { tool_use_id } of record ? toolResultsOf(record) : []) openCalls.delete(tool_use_id)
    if (openCalls.size > 0) continue
    finalLines = originalLines
    cleanLength = end
    cutAccount = undefined
  }

  const scrubbed = finalLines < originalLines
  if (scrubbed) {
    await beforeCut?.()
    await copyFile(path, `${path}.bak`)
    await truncate(path, cleanLength)
    if (cutAccount) await appendFile(path, `${JSON.stringify(cutAccount)}\n`)
  }
  return { scrubbed, originalLines, finalLines }
}

/** Most lines are bookkeeping, and Claude Code writes its own notes and summaries as if the user had typed them. */
export function isChatMessage({ type, isMeta, isCompactSummary }: TranscriptRecord): boolean {
  return (type === 'user' || type === 'assistant') && !isMeta && !isCompactSummary
}

const toolCallsOf = (record: TranscriptRecord) =>
  blocksOf(record, 'assistant').filter(({ type }) => type === 'tool_use')
const toolResultsOf = (record: TranscriptRecord) =>
  blocksOf(record, 'user').filter(({ type }) => type === 'tool_result')

/** Goes by the line's type, not the message's role: "api-request-blob" lines repeat earlier messages. */
function blocksOf({ type, message }: TranscriptRecord, lineType: string): Block[] {
  if (type !== lineType || !Array.isArray(message?.content)) return []
  return message.content.filter(Boolean)
}
