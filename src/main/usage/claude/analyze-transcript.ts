import { basename } from 'node:path'
import { readJsonLines } from '@main/core/files/json-lines'
import { type TokenCounts, totalInputTokens } from '@shared/token-counts'
import { parseModelUsage, type WrittenAccount } from './account'
import { asList, asObject, asText, blockTypeOf, countOf, type TranscriptLine } from './transcript-lines'

export interface SessionAnalysis {
  sessionId: string
  filePath: string
  cwd: string
  gitBranch: string
  /** In the order of their first lines. */
  requests: AnalyzedRequest[]
  /** Empty for a fork, whose accounts include the session that it was forked from. */
  accounts: WrittenAccount[]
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
  isFast: boolean
  webSearches: number
  cumCacheWriteTokens: number
  cumCacheReadTokens: number
  cumTotalInputTokens: number
  lines: { timestamp: string; contentTypes: string[] }[]
}

/** Claude Code writes API errors and notices as assistant lines with this model. */
export const SYNTHETIC_MODEL = '<synthetic>'

/** With a number, the id of a response that has none. These repeat in other transcripts. */
export const ANONYMOUS_ID = '__anon_'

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
  const accounts: WrittenAccount[] = []
  let lastTime = ''
  let isFork = false

  for await (const { record: line } of readJsonLines<TranscriptLine>(filePath)) {
    const time = asText(line?.timestamp)
    const account = accounts.at(-1)
    if (time && account) account.coversUntil ??= time
    lastTime = time ?? lastTime
    if (line?.type === 'cost-state' && lastTime) {
      const countedSince = new Date(countOf(line.startTime)).toISOString()
      accounts.push({ byModel: parseModelUsage(line.modelUsage), takenAt: lastTime, countedSince })
    }
    if (line?.type === 'user') {
      if (!cwd && typeof line.cwd === 'string') [cwd, gitBranch] = [line.cwd, asText(line.gitBranch) ?? '']
      lastUserTime = asText(line.timestamp) ?? lastUserTime
    }
    const message = line?.type === 'assistant' && asObject(line.message)
    if (!message || message.model === SYNTHETIC_MODEL) continue
    if (asText(line.requestSessionId) && line.requestSessionId !== line.sessionId) {
      isFork = true
      continue
    }

    const id = asText(message.id)
    if (id && copied?.has(id)) continue
    const messageId = id ?? `${ANONYMOUS_ID}${anonymousLines++}`
    const timestamp = asText(line.timestamp) ?? ''
    const usage = asObject(message.usage)
    const tokens = tokensOf(usage)
    let request = requests.get(messageId)
    if (!request) {
      request = {
        index: requests.size + 1,
        messageId,
        timestamp,
        requestStartAt: lastUserTime,
        model: asText(line.requestedModel) ?? asText(message.model) ?? 'unknown',
        isFast: false,
        webSearches: 0,
        cumCacheWriteTokens: (previous?.cumCacheWriteTokens ?? 0) + tokens.cacheWriteTokens,
        cumCacheReadTokens: (previous?.cumCacheReadTokens ?? 0) + tokens.cacheReadTokens,
        cumTotalInputTokens: (previous?.cumTotalInputTokens ?? 0) + totalInputTokens(tokens),
        lines: [],
        ...tokens,
      }
      requests.set(messageId, request)
      previous = request
    }
    // The first lines of a response can be written before its usage is complete.
    request.outputTokens = Math.max(request.outputTokens, tokens.outputTokens)
    request.isFast ||= usage?.speed === 'fast'
    request.webSearches = Math.max(request.webSearches, countOf(asObject(usage?.server_tool_use)?.web_search_requests))
    request.lines.push({ timestamp, contentTypes: asList(message.content).map(blockTypeOf) })
  }
  const sessionId = basename(filePath, '.jsonl')
  return { sessionId, filePath, cwd, gitBranch, requests: [...requests.values()], accounts: isFork ? [] : accounts }
}

function tokensOf(usage: Record<string, unknown> | undefined): TokenCounts {
  const cacheWrites = asObject(usage?.cache_creation)
  return {
    inputTokens: countOf(usage?.input_tokens),
    outputTokens: countOf(usage?.output_tokens),
    cacheWriteTokens: countOf(usage?.cache_creation_input_tokens),
    cacheWrite5mTokens: countOf(cacheWrites?.ephemeral_5m_input_tokens),
    cacheWrite1hTokens: countOf(cacheWrites?.ephemeral_1h_input_tokens),
    cacheReadTokens: countOf(usage?.cache_read_input_tokens),
  }
}
