import type { DatabaseConnection } from '@main/core/database/connection'
import { mapTokenKinds, type TokenCounts } from '@shared/token-counts'
import { asObject, countOf } from './transcript-lines'

/** Tokens and cost by Claude Code's own count, on which the user's bill is based. Sub-agents are included. */
export type ModelAccount = Record<string, TokenCounts & { costUsd: number }>

export interface Account {
  byModel: ModelAccount
  takenAt: string
  /** The account includes the requests before this time; undefined when it includes all known ones. */
  coversUntil?: string
}

interface ReportedAccount extends Account {
  processStartedAt: string
  /** The next process began with a smaller account. */
  wasForgotten?: boolean
}

interface StoredAccounts {
  /** Accounts in the transcript. Claude Code writes one when it ends, and a resumed session continues from the last. */
  written: Account[]
  /** The latest account of each process, from the results of its turns. */
  reported: ReportedAccount[]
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
export function storeReportedAccount(
  connection: DatabaseConnection,
  sessionId: string,
  modelUsage: unknown,
  processStart: number,
): void {
  const byModel = parseModelUsage(modelUsage)
  if (Object.keys(byModel).length === 0) return
  const { written, reported } = readAccounts(connection, sessionId)
  const [takenAt, coversUntil] = [toText(Date.now()), toText(Date.now() + 1)]
  const account = { byModel, takenAt, coversUntil, processStartedAt: toText(processStart) }
  const latest = reported.at(-1)
  if (latest?.processStartedAt === account.processStartedAt) reported.pop()
  else if (latest) latest.wasForgotten = totalCost(byModel) < totalCost(latest.byModel)
  storeAccounts(connection, sessionId, { written, reported: [...reported, account] })
}

export function storeWrittenAccounts(connection: DatabaseConnection, sessionId: string, written: Account[]): void {
  storeAccounts(connection, sessionId, { written, reported: readAccounts(connection, sessionId).reported })
}

/** The latest account of a session. Undefined for sessions of old versions that have none. */
export function findAccount(connection: DatabaseConnection, sessionId: string): Account | undefined {
  const accounts = readAccounts(connection, sessionId)
  const [written, reported] = [accounts.written.at(-1), accounts.reported.at(-1)]
  const isWrittenLater = written && totalCost(written.byModel) >= totalCost(reported?.byModel ?? {})
  const latest = isWrittenLater ? written : reported
  if (!latest) return undefined

  let { byModel } = latest
  for (const lost of findLost(accounts)) {
    const before = accounts.written.findLast(({ takenAt }) => takenAt < lost.processStartedAt)
    byModel = combine(byModel, combine(lost.byModel, before?.byModel ?? {}, -1), 1)
  }
  return { ...latest, byModel }
}

/** The accounts of processes that were killed before they could write them, and which the next process did not know. */
function findLost({ written, reported }: StoredAccounts): ReportedAccount[] {
  return reported.slice(0, -1).filter(({ processStartedAt, wasForgotten }, index) => {
    // Old versions of Claude Code write none into the transcript, but may carry it over by other means.
    if (wasForgotten || written.length === 0) return wasForgotten
    const nextStart = reported[index + 1]?.processStartedAt ?? ''
    return !written.some(({ takenAt }) => takenAt >= processStartedAt && takenAt < nextStart)
  })
}

function readAccounts(connection: DatabaseConnection, sessionId: string): StoredAccounts {
  const sql = 'SELECT account FROM claude_account WHERE session_id = ?'
  const text = connection.queryOne<{ account: string }>(sql, sessionId)?.account
  return text ? JSON.parse(text) : { written: [], reported: [] }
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
