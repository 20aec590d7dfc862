import type { DatabaseConnection } from '@main/core/database/connection'
import { mapTokenKinds, type TokenCounts } from '@shared/token-counts'
import { asObject, countOf } from './transcript-lines'

export type Usage = TokenCounts & { costUsd: number }

/** Tokens and cost by Claude Code's own count, on which the user's bill is based. Sub-agents are included. */
export type ModelAccount = Record<string, Usage>

export interface Account {
  byModel: ModelAccount
  takenAt: string
  /** The account includes the requests before this time; undefined when it includes all known ones. */
  coversUntil?: string
}

export interface WrittenAccount extends Account {
  /** The start of the first process whose requests are included. Old accounts do not have it. */
  countedSince?: string
}

interface ReportedAccount extends Account {
  processStartedAt: string
}

/** What one process of Claude Code has counted itself, without the account that it continued from. */
export interface ProcessAccount extends Account {
  startedAt: string
  coversUntil: string
}

interface StoredAccounts {
  /** Accounts in the transcript. Claude Code writes one when it ends, and a resumed session continues from the last. */
  written: WrittenAccount[]
  /** The latest account of each process, from the results of its turns. */
  reported: ReportedAccount[]
}

/** Later than any time stamp. */
const END_OF_TIME = '9'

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
  if (reported.at(-1)?.processStartedAt === account.processStartedAt) reported.pop()
  storeAccounts(connection, sessionId, { written, reported: [...reported, account] })
}

export function storeWrittenAccounts(
  connection: DatabaseConnection,
  sessionId: string,
  written: WrittenAccount[],
): void {
  storeAccounts(connection, sessionId, { written, reported: readAccounts(connection, sessionId).reported })
}

/**
 * The accounts of a session's processes. One that was killed may not have written its account, and the next process then
 * does not know what it has used.
 */
export function findProcessAccounts(connection: DatabaseConnection, sessionId: string): ProcessAccount[] {
  const { written, reported } = readAccounts(connection, sessionId)
  // Claude Code reports no results when it runs in a terminal.
  const processes = [undefined, ...reported]
  return processes.flatMap((process, index) => {
    const startedAt = process?.processStartedAt ?? ''
    const nextStart = reported[index]?.processStartedAt ?? END_OF_TIME
    const continued = written.findLast(({ takenAt }) => takenAt < startedAt)
    const last = written.findLast(({ takenAt }) => takenAt >= startedAt && takenAt < nextStart)
    const account = last && totalCost(last) >= totalCost(process) ? last : process
    if (!account) return []
    const ownUsage = Object.entries(account.byModel).map(([model, usage]) => [
      model,
      subtract(usage, continued?.byModel[model]),
    ])
    return {
      byModel: Object.fromEntries(ownUsage),
      takenAt: account.takenAt,
      startedAt: startedAt || (written[0]?.countedSince ?? ''),
      coversUntil: [account.coversUntil ?? END_OF_TIME, nextStart].sort()[0] ?? END_OF_TIME,
    }
  })
}

/** No figure becomes negative. */
export function subtract(usage: Usage, other: Usage | undefined): Usage {
  const rest = (kind: keyof Usage) => Math.max(0, usage[kind] - (other?.[kind] ?? 0))
  return { ...mapTokenKinds(rest), costUsd: rest('costUsd') }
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

function totalCost(account: Account | undefined): number {
  return Object.values(account?.byModel ?? {}).reduce((sum, { costUsd }) => sum + costUsd, 0)
}

const toText = (time: number) => new Date(time).toISOString()
