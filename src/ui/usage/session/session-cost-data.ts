/*
 * Turns the service's answer about one session into priced figures, and those into the rows of a
 * table. The first function prices each row once and sorts the results into the session's own
 * requests, costs without a request, and sub-agents. The second merges these three lists into one
 * sequence and carries a running cost through it.
 */
import type { LoadSessionCostResponse } from '@shared/schema/havrindel/v1/claude_cost_pb'
import { OTHER_REQUESTS_ID, sumTokens, TOTAL_SESSION_ID, type TokenCounts } from '@shared/token-counts'
import { type Pricing, rowCostCents, sumCostCents, tokensOf } from '../pricing'
import { groupRows } from '../usage-groups'

export interface PricedTokens extends TokenCounts {
  costCents: number
}

export interface RequestCost extends PricedTokens {
  sessionId: string
  index: number
  messageId: string
  timestamp: string
  model: string
}

interface SubagentCost extends PricedTokens {
  sessionId: string
  name: string
  firstRequestAt: string
  requests: RequestCost[]
}

export interface SessionCostData {
  /** Of the session and its sub-agents. */
  total: PricedTokens
  ownRequests: RequestCost[]
  /** Costs that Claude Code counts although its transcripts have no request for them, by model. */
  otherRequests: RequestCost[]
  subagents: SubagentCost[]
}

export type RequestTableRow =
  | { kind: 'request'; key: string; request: RequestCost; runningCents: number }
  | { kind: 'other'; key: string; request: RequestCost; runningCents: number }
  | { kind: 'subagent'; key: string; subagent: SubagentCost }

export function buildSessionCostData(response: LoadSessionCostResponse, pricing: Pricing): SessionCostData {
  // The order of the spreads matters: the counts from tokensOf replace fields of the same name in
  // the row.
  const all = response.requests.map((row) => ({ ...row, ...tokensOf(row), costCents: rowCostCents(row, pricing) }))
  const isOther = ({ messageId }: RequestCost) => messageId.startsWith(OTHER_REQUESTS_ID)
  // Rows of the "other" kind are left out here but still count in the overall total, which is
  // taken from all rows.
  const requestsOf = (id: string) => all.filter((request) => request.sessionId === id && !isOther(request))
  const totalOf = (requests: RequestCost[]) => ({ ...sumTokens(requests), costCents: sumCostCents(requests) })
  // For the other requests, the first day's row supplies the identity, and the totals spread after
  // it replace that day's figures.
  return {
    total: totalOf(all),
    ownRequests: requestsOf(response.parentSessionId),
    // Stored by day.
    otherRequests: groupRows(all.filter(isOther), ({ model }) => model).map((days) => ({
      ...days[0],
      ...totalOf(days),
    })),
    subagents: response.sessionSummaries
      .filter(({ sessionId }) => sessionId !== response.parentSessionId && sessionId !== TOTAL_SESSION_ID)
      .map(({ sessionId, subagentDescription, subagentType, firstRequestAt }) => {
        const requests = requestsOf(sessionId)
        // An empty description or type falls through to the next choice.
        const name = subagentDescription || subagentType || 'Subagent'
        return { sessionId, name, firstRequestAt, requests, ...totalOf(requests) }
      }),
  }
}

/**
 * Puts each sub-agent before the first request that is not earlier than its own first one; without a time, behind all.
 * The other requests stand last.
 */
export function interleaveRequestRows({ ownRequests, otherRequests, subagents }: SessionCostData): RequestTableRow[] {
  const waiting = subagents.filter(({ firstRequestAt }) => firstRequestAt)
  waiting.sort((a, b) => a.firstRequestAt.localeCompare(b.firstRequestAt))
  const rows: RequestTableRow[] = []
  // A sub-agent's row shows no running cost, yet its cost is added. A request of 10 cents, a
  // sub-agent of 5 and a request of 20 give running costs of 10 and 35.
  let runningCents = 0
  const addSubagent = (subagent: SubagentCost) => {
    runningCents += subagent.costCents
    rows.push({ kind: 'subagent', key: subagent.sessionId, subagent })
  }
  const addRequest = (kind: 'request' | 'other', request: RequestCost) => {
    runningCents += request.costCents
    rows.push({ kind, key: `${request.sessionId}/${request.messageId}`, request, runningCents })
  }

  for (const request of ownRequests) {
    // Times are compared as text, so they must share one format. As the list is sorted, the
    // matches are its first entries, and splice removes exactly those. With sub-agents at 10:01
    // and 10:05 and requests at 10:00 and 10:03, the first goes before the second request and the
    // other waits.
    const earlier = waiting.filter(({ firstRequestAt }) => firstRequestAt <= request.timestamp)
    waiting.splice(0, earlier.length).forEach(addSubagent)
    addRequest('request', request)
  }
  // What is left began after the last request; those without a time follow.
  waiting.concat(subagents.filter(({ firstRequestAt }) => !firstRequestAt)).forEach(addSubagent)
  for (const request of otherRequests) addRequest('other', request)
  return rows
}
