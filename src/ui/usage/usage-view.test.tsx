// @vitest-environment happy-dom
import '../../../test/builders/page-main-process'
import { ClaudeCostService } from '@shared/schema/havrindel/v1/claude_cost_pb'
import { SettingsService } from '@shared/schema/havrindel/v1/settings_pb'
import { act, fireEvent, screen, waitFor, within } from '@testing-library/react'
import { useSettingsStore } from '@ui/project'
import { beforeEach, expect, it } from 'vitest'
import { mainProcess } from '../../../test/builders/page-main-process'
import { renderPage } from '../../../test/builders/render-page'
import { presetDateRange } from './date-range'
import { SessionCostView } from './session/session-cost-view'
import './usage-content' // Compiled ahead, so that no test waits for it.
import { UsageHeader } from './usage-header'
import { useUsageStore } from './usage-store'
import { UsageView } from './usage-view'

const { method } = ClaudeCostService
/** Input tokens at $3 per million. */
const sonnet = (millions: number) => ({ model: 'claude-sonnet-4-6', inputTokens: BigInt(millions * 1e6) })
/**
 * Two rows share this groupKey and so become one issue. Its 600 seconds stand in both, yet the
 * table must show 10m, not 20m.
 */
const checkout = { groupKey: 'ivra/1', issueKey: '#1', title: 'Add a checkout', totalDurationSeconds: 600n }
const ROWS = [
  { ...checkout, ...sonnet(1), endedAt: '2026-03-10', maxMergedPrs: 1 },
  { ...checkout, model: 'kimi', costUsd: 0.5, endedAt: '2026-03-08' },
  { groupKey: 's9', title: 'Ada', ...sonnet(2), endedAt: '2026-03-09' },
]

/**
 * Empty cells are left out, so an index into a row counts the cells with text, not the columns.
 */
const rowsOf = (table: string) =>
  [...screen.getByRole('table', { name: table }).querySelectorAll('tbody tr')].map((row) =>
    [...row.children].map(({ textContent }) => textContent).filter(Boolean),
  )
const issues = () => rowsOf('Usage by issue').map(([name, cost]) => `${name} ${cost}`)
const card = (label: string) => screen.getByText(label, { selector: 'dt' }).nextSibling?.textContent
const click = (name: string | RegExp) => fireEvent.click(screen.getByRole('button', { name }))
/**
 * Plays the event that makes a visible UsageView load again. It runs inside act, so the store's
 * change is rendered before the test goes on.
 */
const ingested = () =>
  act(() => mainProcess.push('onIvraEvent', { tabId: '', type: 'ivra.v1.sessionIngested', body: {} }))
const view = (visible = true) => (
  <>
    <UsageHeader />
    <UsageView visible={visible} repositoryWindowId="p1" />
  </>
)

beforeEach(() => {
  // The stores live as long as the module, so a sort, search or setting from one test would leak
  // into the next.
  useUsageStore.setState(useUsageStore.getInitialState())
  useSettingsStore.setState({ global: null })
  mainProcess.answerCall(method.queryUsageSummary, () => ({
    rows: ROWS,
    totalUsage: [sonnet(2.5)],
    totalMergedPrs: 4,
  }))
  mainProcess.answerCall(method.queryUsageDailyChart, () => ({}))
  mainProcess.answerCall(method.queryUsageTimeSpent, () => ({
    rows: [{ day: '2026-03-10', category: 'ai-code', durationSeconds: 600n }],
  }))
})

it('prices, searches and sorts the issues', async () => {
  renderPage(view())
  await screen.findByRole('table')
  expect(issues()).toEqual(['#1 Add a checkout $3.50', 'Ada $6.00'])
  expect(rowsOf('Usage by issue')[0]).toContain('10m')
  // The cards follow the totals of the answer, not the rows: 2.5 million tokens cost $7.50,
  // although the rows add up to $9.50. Divided by 2 issues that is $3.75.
  expect(['Logged Usage', 'Logged Usage / Issue', 'Issues', 'PRs'].map(card)).toEqual(['$7.50', '$3.75', '2', '4'])
  expect(screen.getByRole('region', { name: 'Time Spent' }).querySelector('circle')?.textContent).toBe('AI Coding: 10m')

  // The first two letters tell the issues apart: "Ad" for Ada and "#1" for the checkout.
  const firstAfterClick = async () => {
    await act(async () => click('Est. Cost'))
    return issues()[0]?.slice(0, 2)
  }
  // The first click puts the dearest issue on top, the second the cheapest, and the third removes
  // the sort, which is why no aria-sort remains.
  expect([await firstAfterClick(), await firstAfterClick(), await firstAfterClick()]).toEqual(['Ad', '#1', '#1'])
  expect(document.querySelector('[aria-sort]')).toBeNull()

  // The multiplier scales the estimate but not a recorded cost: $3.00 becomes $0.30, and with the
  // $0.50 of the other row the issue costs $0.80.
  act(() => useSettingsStore.getState().mergeGlobalSettings({ subscriptionSavingsMultiplier: 0.1 }))
  // One matching term is enough, and a quoted phrase matches regardless of case: "nothing" is
  // found nowhere, "A CHECK" in "Add a checkout".
  fireEvent.change(screen.getByLabelText('Search usage'), { target: { value: 'nothing "A CHECK"' } })
  await waitFor(() => expect(issues()).toEqual(['#1 Add a checkout $0.80']))
  // While a search narrows the table, the card counts the merged PRs of the rows found, not the
  // total of 4.
  expect(card('PRs')).toBe('1')
})

it('loads only while visible, keeps the latest answer, and reports a failure', async () => {
  // Holds each query open, so the test decides in which order the answers arrive.
  const loads: { dateMin: string; answer(response: object): void }[] = []
  mainProcess.answerCall(
    method.queryUsageSummary,
    ({ dateMin }) => new Promise((answer) => loads.push({ dateMin, answer })),
  )
  mainProcess.answerCall(SettingsService.method.updateSettings, ({ usageDatePreset }) => ({
    settings: { usageDatePreset },
  }))
  const { rerender } = renderPage(view(false))
  // Sent while the view is hidden, this must start no load; otherwise three loads would be counted
  // below instead of two.
  ingested()
  rerender(view())
  fireEvent.click(screen.getByLabelText('30d'))
  await waitFor(() => expect(loads).toHaveLength(2))
  expect(loads.map(({ dateMin }) => dateMin)).toEqual(['7d', '30d'].map((preset) => presetDateRange(preset).dateMin))
  const week = presetDateRange('7d')
  // Both ends belong to the range, so seven days lie six days apart.
  expect(Date.parse(week.dateMax) - Date.parse(week.dateMin)).toBe(6 * 86_400_000)

  // The second query is answered before the first. The late, empty answer to the first must not
  // wipe out the rows.
  loads[1]?.answer({ rows: ROWS })
  await screen.findByRole('table')
  loads[0]?.answer({ rows: [] })
  ingested()
  loads[2]?.answer({ error: 'disk I/O error' })
  await within(await screen.findByRole('alert')).findByText('disk I/O error')
  // A failed reload shows its error beside the figures already loaded, so both issues stay.
  expect(issues()).toHaveLength(2)

  // Retry starts the fourth load, whose success has to remove the alert even though it brings no
  // rows.
  click('Retry')
  loads[3]?.answer({ rows: [] })
  await screen.findByText('No usage data for this period.')
  expect(screen.queryByRole('alert')).toBeNull()
})

it("steps through an issue's sessions without showing one's figures for another", async () => {
  // The later session comes first in this answer, yet the heading below counts the early one as
  // session 1 of 2, so the page has to order them by their start.
  mainProcess.answerCall(method.queryUsageSessions, ({ byIssueUri }) => ({
    rows: byIssueUri
      ? [
          { parentSessionId: 'late', category: 'ai-review', startedAt: '2026-03-10', ...sonnet(2) },
          { parentSessionId: 'early', category: 'ai-code', startedAt: '2026-03-08', ...sonnet(1) },
        ]
      : [],
  }))
  // Only the early session has figures. The other one fails, so any figures shown after stepping
  // on could only be left over from the first.
  mainProcess.answerCall(method.loadSessionCost, ({ sessionId }) =>
    sessionId === 'early'
      ? { parentSessionId: sessionId, requests: [{ sessionId, ...sonnet(1), costUsd: 0.5 }, sonnet(1)] }
      : { error: 'Broken' },
  )
  renderPage(view())
  fireEvent.click(await screen.findByRole('button', { name: 'Sessions of #1' }))
  fireEvent.click(await screen.findByRole('button', { name: /AI Coding/ }))
  await screen.findByRole('heading', { name: /#1 Add a checkout.*\(AI Coding, session 1 \/ 2\)/ })
  await screen.findByRole('table', { name: 'Requests' })
  // The estimate for one request, and the recorded cost of the other.
  expect(card('Est. Cost')).toBe('$3.50')

  click('Next session')
  await screen.findByText('Waiting for usage data…')
  click('Usage')
  // The issue is still unfolded after the return: two issues and the two sessions of #1 make four
  // rows.
  expect(issues()).toHaveLength(4)
})

it('puts sub-agents between the requests, and their cost into the running total', async () => {
  // Each request costs $3.00. The session id decides whether it belongs to the session itself or
  // to a sub-agent.
  const request = (sessionId: string, timestamp: string) => ({
    sessionId,
    timestamp,
    index: 1,
    messageId: timestamp,
    ...sonnet(1),
  })
  // The two "other-requests" entries carry a list cost of $0.125 each, which counts instead of the
  // $3.00 their tokens would give. The answer is out of order on purpose: the timestamps must
  // place the sub-agents.
  mainProcess.answerCall(method.loadSessionCost, () => ({
    parentSessionId: 's',
    requests: [
      ...['2026-03-10', '2026-03-11'].map((day) => ({
        ...request('s', day),
        messageId: `other-requests/claude-sonnet-4-6/${day}`,
        listCostUsd: 0.125,
      })),
      ...[request('untimed', ''), request('before', '1'), request('s', '2'), request('after', '3')],
    ],
    sessionSummaries: [
      { sessionId: 'untimed' },
      { sessionId: 'after', subagentType: 'Explore', firstRequestAt: '3' },
      { sessionId: 'before', subagentType: 'Plan', subagentDescription: 'Survey', firstRequestAt: '1' },
      { sessionId: 's' },
      { sessionId: '__total__' },
    ],
  }))
  mainProcess.answerCall(method.getRequestContent, () => ({ error: 'Session not found' }))
  renderPage(<SessionCostView tabId="t" visible />)
  await screen.findByRole('table')
  const rows = rowsOf('Requests')
  // A sub-agent is named by its description, else its type, else "Subagent". The one without a
  // time comes last, and neither the session itself nor "__total__" gets a row of its own.
  expect(rows.slice(0, 4).map((cells) => cells[1])).toEqual(['Survey', '1.0M', 'Explore', 'Subagent'])
  // The running total at the session's own request includes the sub-agent before it: $3.00 +
  // $3.00.
  expect(rows[1]?.at(-1)).toBe('$6.00')
  // Both other requests fold into one row under a heading: 2 × $0.125 = $0.25, on top of four
  // requests at $3.00, gives $12.25.
  expect(rows.slice(4)).toEqual([['Other requests, Sonnet 4.6'], ['2.0M', '0', '0', '0', '$0.25', '0%', '$12.25']])
  expect(card('Est. Cost')).toBe('$12.25')

  click('Request 1')
  await screen.findByText('No content available')
})

it('reads the records of a running session at once while its usage is shown, and often', async () => {
  // The handler reads this variable at each call, so a later assignment changes the next answer.
  let requests: object[] = []
  mainProcess.answerCall(method.loadSessionCost, () => ({ parentSessionId: 's', requests }))
  mainProcess.sent = []
  const { unmount } = renderPage(<SessionCostView tabId="t" visible />)
  // Other parts of the page may send commands too; only those with "Session" in their name are
  // compared.
  const commands = () => mainProcess.sent.filter(([name]) => /Session/.test(`${name}`))
  await waitFor(() =>
    expect(commands()).toEqual([
      ['reingestSession', 's'],
      ['setSessionTail', 's', true],
    ]),
  )

  requests = [{ sessionId: 's', ...sonnet(1) }]
  ingested()
  await screen.findByRole('table')
  // Leaving the page must switch the tail off again.
  unmount()
  expect(commands().at(-1)).toEqual(['setSessionTail', 's', false])
})

it('saves a date when it has been typed, not the dates in between', async () => {
  const saved: string[] = []
  mainProcess.answerCall(SettingsService.method.updateSettings, ({ usageDateMin = '' }) => {
    saved.push(usageDateMin)
    return { settings: { usageDatePreset: 'custom', usageDateMin, usageDateMax: '2026-03-20' } }
  })
  // This first save is why the expected list starts with 2026-03-10; its answer also puts the
  // custom range into the settings.
  await act(() => useSettingsStore.getState().updateGlobalSettings({ usageDateMin: '2026-03-10' }))
  renderPage(<UsageHeader />)
  const input = screen.getByLabelText('From')
  // Each key press is followed by a change, as in typing. Neither is saved at once: 03-01 is never
  // sent, and 03-15 goes out on blur.
  for (const [key, value] of Object.entries({ 1: '2026-03-01', 5: '2026-03-15' })) {
    fireEvent.keyDown(input, { key })
    fireEvent.change(input, { target: { value } })
  }
  fireEvent.blur(input)
  // A change that follows the pointer instead of a key is a finished choice and is saved without a
  // blur.
  fireEvent.pointerDown(input)
  fireEvent.change(input, { target: { value: '2026-03-17' } })
  await waitFor(() => expect(saved).toEqual(['2026-03-10', '2026-03-15', '2026-03-17']))
})
