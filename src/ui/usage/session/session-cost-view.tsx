/*
 * Shows what one session has cost and keeps the figures current while it is visible and tailing.
 * The hook loads the answer, repeats that on a timer and on ingestion events, and holds the last
 * usable one. The component below prices it and hands the result to the cards, the breakdown, the
 * chart and the table. As pricing happens outside the hook, new prices recompute the figures
 * without another load. The exported wrapper adds a key that discards all this state when the tab
 * or the session changes.
 */
import { Loader, Switch } from '@mantine/core'
import type { LoadSessionCostResponse } from '@shared/schema/havrindel/v1/claude_cost_pb'
import { cacheHitRate, totalInputTokens } from '@shared/token-counts'
import { lazyComponent } from '@ui/shell'
import { useCallback, useEffect, useMemo, useState } from 'react'
import cards from '../cards.module.css'
import { Bar, ChartCard } from '../chart-card'
import { StatCards } from '../stat-cards'
import { usageClient } from '../usage-client'
import { formatDollars, formatSecondsDuration, formatSessionTimeRange, formatTokenCount } from '../usage-texts'
import { usePricing } from '../use-pricing'
import { RequestCostTable } from './request-cost-table'
import styles from './session.module.css'
import { buildSessionCostData, type PricedTokens } from './session-cost-data'
import { HIT_RATE_SERIES, TOKEN_SERIES } from './token-series'

/**
 * Imported on demand, so this module's own imports do not pull in Chart.js.
 */
const RequestTokenChart = lazyComponent(() => import('./request-token-chart'))

const TAIL_INTERVAL_MS = 5000
const LEGEND = [...TOKEN_SERIES, HIT_RATE_SERIES].map(({ label, colorToken }) => ({
  label,
  color: `var(${colorToken})`,
}))

interface SessionCostViewProps {
  /** Shows the tab's current session, unless `sessionId` is given. */
  tabId: string
  sessionId?: string
  visible: boolean
  /** Offers a switch that stops the polling. */
  showTail?: boolean
}

/** The cost of one session and its sub-agents, request by request. The view fills the height of its parent. */
export function SessionCostView(props: SessionCostViewProps) {
  // The figures of one session must never stand in for those of another that has none yet.
  return <CostOfSession key={`${props.tabId}/${props.sessionId}`} {...props} />
}

function CostOfSession({ tabId, sessionId = '', visible, showTail = true }: SessionCostViewProps) {
  // Starts as true even where the switch is hidden, so those views poll as well.
  const [isTailing, setTailing] = useState(true)
  const response = useSessionCost({ tabId, sessionId, visible, isTailing })
  const pricing = usePricing()
  const data = useMemo(() => response && buildSessionCostData(response, pricing), [response, pricing])
  // Has to stay below the hooks, which React needs in the same order on each render. The component
  // remains mounted while hidden, so its last answer is there at once when it is shown again.
  if (!visible) return null
  if (!response || !data) {
    return (
      <div className={styles.waiting} role="status">
        <Loader size="xs" />
        Waiting for usage data…
      </div>
    )
  }

  const { startedAt, endedAt, durationSeconds } = response
  // The chart is left out for a single request: its points have no radius, and one point makes no
  // line.
  return (
    <div className={styles.view} tabIndex={-1}>
      <div className={styles.content}>
        <div className={styles.times}>
          <span>
            {formatSessionTimeRange(startedAt, endedAt)}
            {startedAt && durationSeconds > 0 && ` • ${formatSecondsDuration(durationSeconds)}`}
          </span>
          {showTail && (
            <Switch size="xs" label="Tail" checked={isTailing} onChange={({ target }) => setTailing(target.checked)} />
          )}
        </div>
        <SessionTokenCards total={data.total} />

        <TokenBreakdown total={data.total} />
        {data.ownRequests.length > 1 && (
          <ChartCard title="Tokens per Request" legend={LEGEND}>
            <div className={styles.canvas}>
              <RequestTokenChart requests={data.ownRequests} />
            </div>
          </ChartCard>
        )}
        <RequestCostTable data={data} />
      </div>
    </div>
  )
}

/** The latest answer with requests. Failures keep it, since the next load may succeed. */
function useSessionCost(options: { tabId: string; sessionId: string; visible: boolean; isTailing: boolean }) {
  const { tabId, sessionId, visible, isTailing } = options
  const [response, setResponse] = useState<LoadSessionCostResponse>()
  const [loadedId, setLoadedId] = useState('')
  const load = useCallback(async () => {
    // A rejected call becomes undefined and ends at the next line, as does an answer without a
    // session id. Both leave the state as it was.
    const answer = await usageClient.loadSessionCost({ tabId, sessionId }).catch(() => undefined)
    if (!answer?.parentSessionId) return
    // Set even when the answer has no requests yet, so that the effect below can start following a
    // session before its first figures arrive.
    setLoadedId(answer.parentSessionId)
    // An empty answer for the session on display keeps the figures. An empty answer for another
    // session clears them, which brings back the waiting text.
    if (answer.requests.length > 0) setResponse(answer)
    // The tab may have begun another session.
    else setResponse((shown) => (shown?.parentSessionId === answer.parentSessionId ? shown : undefined))
  }, [tabId, sessionId])

  // Separate from the timer, whose first tick comes after a full interval. It also loads once when
  // tailing is off, and switching the tail does not trigger it.
  useEffect(() => {
    if (visible) void load()
  }, [visible, load])
  useEffect(() => {
    if (!visible || !isTailing) return
    const timer = setInterval(load, TAIL_INTERVAL_MS)
    return () => clearInterval(timer)
  }, [visible, isTailing, load])
  // Otherwise a session's records are read only every half a minute.
  useEffect(() => {
    // There is nothing to follow until a load has told the session's id, which for a tab is not
    // known beforehand.
    if (!visible || !isTailing || !loadedId) return
    // Subscribed before the re-ingestion is requested, so that its event cannot be missed. The
    // event's session is not compared, so an ingestion of another session leads to a load too.
    const stopFollowing = WindowBridge.onIvraEvent(({ type }) => {
      if (type === 'ivra.v1.sessionIngested') void load()
    })
    WindowBridge.reingestSession(loadedId)
    WindowBridge.setSessionTail(loadedId, true)
    // The cleanup still holds the old id. When the session changes, the old tail is therefore
    // switched off before the new one is switched on.
    return () => {
      stopFollowing()
      WindowBridge.setSessionTail(loadedId, false)
    }
  }, [visible, isTailing, loadedId, load])
  return response
}

function SessionTokenCards({ total }: { total: PricedTokens }) {
  const { inputTokens, outputTokens, cacheWriteTokens, cacheReadTokens } = total
  return (
    <StatCards
      cards={[
        {
          label: 'Total Tokens',
          value: formatTokenCount(totalInputTokens(total) + outputTokens),
          note: `${formatTokenCount(inputTokens)} in + ${formatTokenCount(outputTokens)} out`,
        },
        {
          label: 'Cache',
          value: `${formatTokenCount(cacheWriteTokens)} / ${formatTokenCount(cacheReadTokens)}`,
          note: 'write / read',
        },
        { label: 'Hit Rate', value: `${cacheHitRate(total).toFixed(0)}%` },
        { label: 'Est. Cost', value: formatDollars(total.costCents), note: 'Est. API Pricing' },
      ]}
    />
  )
}

function TokenBreakdown({ total }: { total: PricedTokens }) {
  const series = TOKEN_SERIES.filter(({ key }) => total[key] > 0)
  // Bars are scaled to the largest kind: for counts of 800 and 200 this is 800. Without any tokens
  // it is -Infinity, but then no bar is rendered and the card is marked empty.
  const largest = Math.max(...series.map(({ key }) => total[key]))
  return (
    <ChartCard title="Token Breakdown" isEmpty={series.length === 0}>
      <div className={cards.bars} data-unlabelled>
        {series.map(({ key, label, colorToken }) => (
          <div key={key} title={total[key].toLocaleString()}>
            <Bar value={total[key]} largest={largest} segments={[{ value: total[key], color: `var(${colorToken})` }]} />
            {`${label} (${formatTokenCount(total[key])})`}
          </div>
        ))}
      </div>
    </ChartCard>
  )
}
