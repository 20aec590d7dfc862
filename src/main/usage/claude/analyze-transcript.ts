import { basename } from 'node:path'
import { readJsonLines } from '@main/core/files/json-lines'
import { type TokenCounts, totalInputTokens } from '@shared/token-counts'
import { asList, asObject, asText, blockTypeOf, type TranscriptLine } from './transcript-lines'

export interface SessionAnalysis {
  sessionId: string
  filePath: string
  cwd: string
  gitBranch: string
  /** In the order of their first lines. */
  requests: AnalyzedRequest[]
}

/** One API request. Claude Code writes its response as one line per content block. */
export interface AnalyzedRequest extends TokenCounts {
  /** From 1. */
  index: number
  messageId: string
  timestamp: string
  /** The time of the user line before it. */
  requestStartAt: string | undefined
  model: string
  cumCacheWriteTokens: number
  cumCacheReadTokens: number
  cumTotalInputTokens: number
  lines: { timestamp: string; contentTypes: string[] }[]
}

/** Claude Code writes API errors and notices as assistant lines with this model. */
export const SYNTHETIC_MODEL = '<synthetic>'

/**
 * Skips responses with the ids in `copied`, and lines that are not JSON, such as a half-written last one. Rejects when
 * the file cannot be read.
 */
export async function analyzeFile(filePath: string, copied?: ReadonlySet<string>): Promise<SessionAnalysis> {
  const requests = new Map<string, AnalyzedRequest>()
  let cwd = ''
  let gitBranch = ''
  let lastUserTime: string | undefined
  let previous: AnalyzedRequest | undefined
  let anonymousLines = 0

  for await (const { record: line } of readJsonLines<TranscriptLine>(filePath)) {
    if (line?.type === 'user') {
      if (!cwd && typeof line.cwd === 'string') [cwd, gitBranch] = [line.cwd, asText(line.gitBranch) ?? '']
      lastUserTime = asText(line.timestamp) ?? lastUserTime
    }
    const message = line?.type === 'assistant' && asObject(line.message)
    if (!message || message.model === SYNTHETIC_MODEL) continue

    const id = asText(message.id)
    if (id && copied?.has(id)) continue
    const messageId = id ?? `__anon_${anonymousLines++}`
    const timestamp = asText(line.timestamp) ?? ''
    const tokens = tokensOf(message.usage)
    let request = requests.get(messageId)
    if (!request) {
      request = {
        index: requests.size + 1,
        messageId,
        timestamp,
        requestStartAt: lastUserTime,
        model: asText(message.model) ?? 'unknown',
        cumCacheWriteTokens: (previous?.cumCacheWriteTokens ?? 0) + tokens.cacheWriteTokens,
        cumCacheReadTokens: (previous?.cumCacheReadTokens ?? 0) + tokens.cacheReadTokens,
        cumTotalInputTokens: (previous?.cumTotalInputTokens ?? 0) + totalInputTokens(tokens),
        lines: [],
        ...tokens,
      }
      requests.set(messageId, request)
      previous = request
    }
    // The first lines of a response can be written before the number of its output tokens is known.
    request.outputTokens = Math.max(request.outputTokens, tokens.outputTokens)
    request.lines.push({ timestamp, contentTypes: asList(message.content).map(blockTypeOf) })
  }
  return { sessionId: basename(filePath, '.jsonl'), filePath, cwd, gitBranch, requests: [...requests.values()] }
}

function tokensOf(value: unknown): TokenCounts {
  const usage = asObject(value)
  const cacheWrites = asObject(usage?.cache_creation)
  const count = (field: unknown) => (Number.isSafeInteger(field) ? Math.max(0, field as number) : 0)
  return {
    inputTokens: count(usage?.input_tokens),
    outputTokens: count(usage?.output_tokens),
    cacheWriteTokens: count(usage?.cache_creation_input_tokens),
    cacheWrite5mTokens: count(cacheWrites?.ephemeral_5m_input_tokens),
    cacheWrite1hTokens: count(cacheWrites?.ephemeral_1h_input_tokens),
    cacheReadTokens: count(usage?.cache_read_input_tokens),
  }
}
