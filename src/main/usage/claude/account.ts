import type { DatabaseConnection } from '@main/core/database/connection'
import { mapTokenKinds, type TokenCounts } from '@shared/token-counts'
import { asObject, countOf } from './transcript-lines'

/** What Claude Code itself counts, which is what users are billed by. Sub-agents are included. */
export type ModelAccount = Record<string, TokenCounts & { costUsd: number }>

export interface Account {
  byModel: ModelAccount
  takenAt: string
  /** It covers all requests that were made before. Undefined for all that are known. */
  coversUntil?: string
}

interface StoredAccounts {
  /** From the transcript, where Claude Code writes it when it ends. A resumed session continues from it. */
  written?: Account
  /** From the latest result of a running session. */
  reported?: Account
  /** What processes had counted that were killed before they could write their account. */
  lost?: ModelAccount
}

/** Reads the field `modelUsage` of a result or transcript. Empty unless it is one. */
export function parseModelUsage(modelUsage: unknown): ModelAccount {
  const models = Object.entries(asObject(modelUsage) ?? {}).map(([model, value]) => {
    const usage = asObject(value)
    const tokens: TokenCounts = {
      inputTokens: countOf(usage?.inputTokens),
      outputTokens: countOf(usage?.outputTokens),
      cacheWriteTokens: countOf(usage?.cacheCreationInputTokens),
      cacheWrite5mTokens: countOf(usage?.cacheCreationEphemeral5mInputTokens),
      cacheWrite1hTokens: countOf(usage?.cacheCreationEphemeral1hInputTokens),
      cacheReadTokens: countOf(usage?.cacheReadInputTokens),
    }
    return [model, { ...tokens, costUsd: Number(usage?.costUSD) || 0 }]
  })
  return Object.fromEntries(models)
}

/** Keeps the account in the result of a turn. */
export function storeReportedAccount(connection: DatabaseConnection, sessionId: string, modelUsage: unknown): void {
  const byModel = parseModelUsage(modelUsage)
  if (Object.keys(byModel).length === 0) return
  const { written, reported, lost = {} } = readAccounts(connection, sessionId)
  const now = Date.now()
  const account = { byModel, takenAt: toText(now), coversUntil: toText(now + 1) }
  // A resumed session counts on from the last written account, and has forgotten what came after it.
  const hasForgotten = reported && totalCost(byModel) < totalCost(reported.byModel)
  const forgotten = hasForgotten ? combine(reported.byModel, written?.byModel ?? {}, -1) : {}
  storeAccounts(connection, sessionId, { written, reported: account, lost: combine(lost, forgotten, 1) })
}

export function storeWrittenAccount(connection: DatabaseConnection, sessionId: string, written: Account): void {
  storeAccounts(connection, sessionId, { ...readAccounts(connection, sessionId), written })
}

/** The latest account of a session. Undefined for sessions of old versions that have none. */
export function findAccount(connection: DatabaseConnection, sessionId: string): Account | undefined {
  const { written, reported, lost = {} } = readAccounts(connection, sessionId)
  const isWrittenLater = written && totalCost(written.byModel) >= totalCost(reported?.byModel ?? {})
  const latest = isWrittenLater ? written : reported
  return latest && { ...latest, byModel: combine(latest.byModel, lost, 1) }
}

function readAccounts(connection: DatabaseConnection, sessionId: string): StoredAccounts {
  const sql = 'SELECT account FROM claude_account WHERE session_id = ?'
  return JSON.parse(connection.queryOne<{ account: string }>(sql, sessionId)?.account ?? '{}')
}

function storeAccounts(connection: DatabaseConnection, sessionId: string, accounts: StoredAccounts): void {
  const sql = 'INSERT OR REPLACE INTO claude_account (session_id, account) VALUES (?, ?)'
  connection.run(sql, sessionId, JSON.stringify(accounts))
}

function combine(account: ModelAccount, other: ModelAccount, factor: 1 | -1): ModelAccount {
  const result = { ...account }
  for (const [model, usage] of Object.entries(other)) {
    const own = result[model]
    const figure = (kind: keyof typeof usage) => Math.max(0, (own?.[kind] ?? 0) + factor * usage[kind])
    result[model] = { ...mapTokenKinds(figure), costUsd: figure('costUsd') }
  }
  return result
}

const totalCost = (account: ModelAccount) => Object.values(account).reduce((sum, { costUsd }) => sum + costUsd, 0)
const toText = (time: number) => new Date(time).toISOString()
