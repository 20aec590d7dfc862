import { setImmediate } from 'node:timers/promises'
import { create, type DescMessage, type MessageInitShape, type MessageShape } from '@bufbuild/protobuf'
import { registerService, type ServiceRegistry } from '@main/core/calls/service-registry'
import type { DatabaseConnection } from '@main/core/database/connection'
import { logger } from '@main/core/logging/logger'
import { createTurns } from '@main/core/turns'
import { findTab, findTabBySession, resolveTabCwd } from '@main/projects'
import { type AgentRuntime, isAgentRuntime } from '@shared/agent-sessions'
import { errorMessageOf } from '@shared/error-message'
import {
  ClaudeCostService,
  CostRequestSchema,
  UsageIssueModelRowSchema,
} from '@shared/schema/havrindel/v1/claude_cost_pb'
import { mapTokenKinds, type TokenCounts } from '@shared/token-counts'
import { findSessionFile } from '../claude/find-transcripts'
import { getRequestContent } from '../claude/request-content'
import { RUNTIME_TABLES } from '../runtime-tables'
import { buildCostResponse } from './session-cost'
import {
  queryTotalMergedPrs,
  queryTotalUsage,
  queryUsageDailyChart,
  queryUsageSessionsByIssueUri,
  queryUsageSessionsByParentId,
  queryUsageSummary,
  queryUsageTimeSpent,
} from './usage-queries'

const { method } = ClaudeCostService

/** Answers the windows' questions about the usage of all runtimes. It only reads. */
export function registerClaudeCostService(registry: ServiceRegistry, connection: DatabaseConnection): void {
  const inTurn = createTurns()
  /** A window asks for many reports at once. Run back to back, they would block the main process for their sum. */
  const respondInTurn: typeof respond = (schema, answer) =>
    inTurn('reports', () => setImmediate().then(() => respond(schema, answer)))

  registerService(registry, ClaudeCostService, {
    loadSessionCost: ({ tabId, sessionId }) =>
      respond(method.loadSessionCost.output, async () => {
        try {
          const session = sessionId ? resolveSession(sessionId) : resolveTabSession(tabId)
          return session ? await costOf(session.runtime, session.sessionId) : {}
        } catch (error) {
          const context = `Tab "${tabId}", session "${sessionId}": ${errorMessageOf(error)}`
          logger.error('cost-router', 'loadSessionCost', 'Failed to query session cost', context)
          throw error
        }
      }),

    async refreshSessionCost(request) {
      const sessionId = request.sessionId || (await findTabSessionWithFile(request.tabId))
      return respond(method.refreshSessionCost.output, () =>
        sessionId ? costOf('claude', sessionId) : { error: 'No session file found for this tab' },
      )
    },

    async getRequestContent({ sessionId, messageId }) {
      const sql = 'SELECT file_path FROM claude_session WHERE session_id = ?'
      const path = connection.queryOne<{ file_path: string | null }>(sql, sessionId)?.file_path
      return respond(method.getRequestContent.output, async () =>
        path ? { groups: await getRequestContent(path, messageId) } : { error: 'Session not found' },
      )
    },

    queryUsageSummary: (query) =>
      respondInTurn(method.queryUsageSummary.output, async () => {
        const rows = await createInSteps(UsageIssueModelRowSchema, queryUsageSummary(connection, query))
        rows.sort((a, b) => Number(a.endedAt < b.endedAt) - Number(a.endedAt > b.endedAt))
        const totalUsage = queryTotalUsage(connection, query).map(withInt64Tokens)
        return { rows, totalUsage, totalMergedPrs: queryTotalMergedPrs(connection, query) }
      }),

    queryUsageSessions: (query) =>
      respondInTurn(method.queryUsageSessions.output, () => {
        const querySessions = query.byIssueUri ? queryUsageSessionsByIssueUri : queryUsageSessionsByParentId
        return { rows: querySessions(connection, query.groupKey, query).map(withInt64Tokens) }
      }),

    queryUsageDailyChart: (query) =>
      respondInTurn(method.queryUsageDailyChart.output, () => {
        const chart = queryUsageDailyChart(connection, query)
        return { ...chart, rows: chart.rows.map(withInt64Tokens) }
      }),

    queryUsageTimeSpent: (query) =>
      respondInTurn(method.queryUsageTimeSpent.output, () => ({
        rows: queryUsageTimeSpent(connection, query).map((row) => ({
          ...row,
          durationSeconds: BigInt(row.durationSeconds ?? 0),
        })),
      })),
  })
  logger.info('cost-router', 'register', 'Unified SessionCostRouter registered')

  async function costOf(runtime: AgentRuntime, sessionId: string) {
    const { requestBatches, ...cost } = buildCostResponse(connection, RUNTIME_TABLES[runtime], sessionId)
    return {
      ...cost,
      sessionSummaries: cost.sessionSummaries.map(withInt64Tokens),
      requests: await createInSteps(CostRequestSchema, requestBatches),
    }
  }

  function resolveSession(sessionId: string) {
    const tab = findTabBySession(connection, sessionId)
    if (tab) return { sessionId, runtime: toRuntime(tab.runtime) }
    const tables = Object.values(RUNTIME_TABLES).find(({ sessions, id }) =>
      connection.queryOne(`SELECT 1 FROM ${sessions} WHERE ${id} = ?`, sessionId),
    )
    return tables && { sessionId, runtime: tables.runtime }
  }

  function resolveTabSession(tabId: string) {
    const tab = findTab(connection, tabId)
    return tab?.session_id ? { sessionId: tab.session_id, runtime: toRuntime(tab.runtime) } : undefined
  }

  async function findTabSessionWithFile(tabId: string): Promise<string | undefined> {
    const tab = findTab(connection, tabId)
    if (!tab?.session_id) return undefined
    return (await findSessionFile(tab.session_id, resolveTabCwd(connection, tabId))) && tab.session_id
  }
}

function toRuntime(name: string | null): AgentRuntime {
  if (isAgentRuntime(name)) return name
  logger.warn('cost-router', 'toRuntime', `Unknown runtime "${name}", defaulting to claude`)
  return 'claude'
}

/** A failure is answered in the field `error`. `create` turns the nulls of database rows into the fields' defaults. */
async function respond<Response extends DescMessage>(
  schema: Response,
  answer: () => MessageInitShape<Response> | Promise<MessageInitShape<Response>>,
): Promise<MessageShape<Response>> {
  try {
    return create(schema, await answer())
  } catch (error) {
    return Object.assign(create(schema), { error: errorMessageOf(error) })
  }
}

/** Turns batches of database rows into messages, and lets other work run after each batch. */
async function createInSteps<Schema extends DescMessage>(schema: Schema, batches: Iterable<TokenCounts[]>) {
  const messages: MessageShape<Schema>[] = []
  for (const batch of batches) {
    for (const row of batch) messages.push(create(schema, withInt64Tokens(row) as object as MessageInitShape<Schema>))
    await setImmediate()
  }
  return messages
}

/** Changes the row in place, since copying thousands of wide rows is slow. */
function withInt64Tokens(row: TokenCounts): TokenCounts<bigint> {
  return Object.assign(
    row,
    mapTokenKinds((kind) => BigInt(row[kind])),
  )
}
