import { basename } from 'node:path'
import { readJsonLines } from '@main/core/files/json-lines'
import type { RequestUsage, SessionUsage } from '../store-usage'

type Fields = Record<string, unknown>

interface RolloutLine extends Fields {
  payload?: Fields & { info?: { total_token_usage?: Fields } | null }
}

/** Codex's names, which are also those of the columns. */
const COUNTS = ['input_tokens', 'cached_input_tokens', 'output_tokens', 'reasoning_output_tokens', 'total_tokens']
/** For old rollouts, which name only the provider. */
const DEFAULT_OPENAI_MODEL = 'gpt-5.4'

/** Codex writes running totals. Each rise of the total is one request. */
export async function analyzeCodexFile(path: string): Promise<SessionUsage> {
  let [id, cwd, model] = ['', '', '']
  let startedAt: string | null = null
  let previous: Fields = {}
  const requests: RequestUsage[] = []

  for await (const { record: line } of readJsonLines<RolloutLine>(path)) {
    const payload = line?.payload ?? {}
    if (line?.type === 'session_header') {
      id = text(line.thread_id) ?? id
      cwd = text(line.cwd) ?? cwd
      model = text(line.model) ?? model
      startedAt = text(line.started_at) ?? startedAt
    } else if (line?.type === 'session_meta') {
      id = text(payload.id) ?? id
      cwd = text(payload.cwd) ?? cwd
      model = text(payload.model) ?? (payload.model_provider === 'openai' ? DEFAULT_OPENAI_MODEL : model)
      startedAt = text(payload.timestamp) ?? startedAt
    } else if (line?.type === 'turn_context') {
      model = text(payload.model) ?? model
    } else if (line?.type === 'event_msg' && payload.type === 'token_count' && payload.info !== null) {
      const current = payload.info?.total_token_usage ?? payload
      const rise = (name: string) => Math.max(0, count(current[name]) - count(previous[name]))
      const tokens = Object.fromEntries(COUNTS.map((name) => [name, rise(name)]))
      previous = current
      if (!tokens.total_tokens) continue
      const time = text(line.timestamp) ?? startedAt ?? ''
      requests.push({
        messageId: `turn-${requests.length + 1}`,
        startedAt: time,
        endedAt: time,
        names: { model },
        tokens,
      })
    }
  }
  id ||= basename(path, '.jsonl').replace(/^[^-]*-/, '')
  return { id, cwd, startedAt, columns: { file_path: path, model }, requests }
}

const text = (value: unknown) => (typeof value === 'string' ? value : undefined)
const count = (value: unknown) => (typeof value === 'number' ? value : 0)
