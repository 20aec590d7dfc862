// @vitest-environment happy-dom
import type { DiagnosticsIssue, DiagnosticsSnapshot, DiagnosticsTab } from '@shared/diagnostics'
import { act, fireEvent, screen } from '@testing-library/react'
import { expect, it } from 'vitest'
import { mainProcess } from '../../../../test/builders/page-main-process'
import { renderPage } from '../../../../test/builders/render-page'
import { ConsolePage } from './console-page'

/**
 * Builds a tab from defaults that `more` overrides; the cast allows other fields to be left out.
 */
const tab = (id: string, more: Partial<DiagnosticsTab> = {}) =>
  ({ id, name: `Agent ${id}`, role: 'worker', status: 'idle', sessionType: null, ...more }) as DiagnosticsTab

const issue = (number: number, more: Partial<DiagnosticsIssue> = {}) =>
  ({
    number,
    key: null,
    title: 'Title',
    status: 'Backlog',
    issuetype: null,
    inflight: null,
    ...more,
  }) as DiagnosticsIssue

const snapshot = (id: string, more: Partial<DiagnosticsSnapshot> = {}): DiagnosticsSnapshot => ({
  repositoryWindowId: id,
  repositoryName: `project ${id}`,
  timestamp: 0,
  gate: { open: true, continuousWork: false, idleWorkers: 1, idleReviewers: 0 },
  tabs: [],
  issues: [],
  ...more,
})

const open = (name: string) => fireEvent.click(screen.getByRole('button', { name }))
/**
 * Reads the table body as text, one array per row, so that the expectations look like the table
 * itself. The status glyph is part of its cell's text, hence '●active'.
 */
const rows = () =>
  [...document.querySelectorAll('tbody tr')].map((row) => [...row.children].map(({ textContent }) => textContent))

it("shows the state of a project's agents and issues", async () => {
  // An age of 75 seconds is expected to read `1m`. It lies well past the full minute, so a little
  // delay in the test run does not change the text.
  const inflight = { timestamp: Date.now() - 75_000, tabId: '2', tabName: 'Agent 2' }
  // Agents 1 and 3 refer to the same issue in different ways, by the key 'KEY-7' and by the number
  // '7', and the issues table must list both beside it.
  const work = snapshot('a', {
    tabs: [
      tab('1', { status: 'active', sessionType: 'sdk', dispatchedIssueNumber: 'KEY-7' }),
      tab('2', { status: 'launching' }),
      tab('3', { role: 'reviewer', dispatchedIssueNumber: '7', followingIssueNumber: 8 }),
    ],
    issues: [
      issue(7, { key: 'KEY-7', issuetype: 'Bug', hasDispatchLabel: true }),
      issue(8, { inflight }),
      issue(9, { inflight, queueState: 'queueing' }),
    ],
  })
  mainProcess.answer('diagnostics.getSnapshot', () => ({ a: work }))
  renderPage(<ConsolePage />)

  open('Agents')
  await screen.findByRole('table')
  // Issues 8 and 9 are both in flight on tab 2; its row shows the first one, '#8'.
  expect(rows()).toEqual([
    ['Agent 1', 'worker', '●active', 'sdk', 'KEY-7', '—', '—'],
    ['Agent 2', 'worker', '◌launching', '—', '—', '—', '#8'],
    ['Agent 3', 'reviewer', '●idle', '—', '7', '8', '—'],
  ])
  open('Issues')
  // Issue 9 has the same in-flight record as issue 8, but its queue state is expected to take
  // precedence in that column.
  expect(rows()).toEqual([
    ['KEY-7', 'Title', 'Backlog', 'ivra', 'Bug', '—', 'Agent 1, Agent 3', '—'],
    ['#8', 'Title', 'Backlog', '—', '—', '1m → Agent 2', '—', 'Agent 3'],
    ['#9', 'Title', 'Backlog', '—', '—', 'Queueing…', '—', '—'],
  ])
})

it('stays with the chosen project while its window is open', async () => {
  // Each project has one agent named after its own letter, so the first cell tells which project
  // is shown.
  const [a, b, c] = ['a', 'b', 'c'].map((id) => snapshot(id, { tabs: [tab(id)] })) as DiagnosticsSnapshot[]
  // The spread makes a new object for each push, so repeated projects still arrive under a new
  // reference.
  const push = (snapshots: object) => act(() => mainProcess.push('diagnostics.subscribe', { ...snapshots }))
  const shownAgent = () => rows()[0]?.[0]
  // With null as the first answer, the page has nothing to show until a snapshot is pushed.
  mainProcess.answer('diagnostics.getSnapshot', () => null)
  renderPage(<ConsolePage />)
  // Lets the pending first answer settle inside `act` before the page is used.
  await act(async () => {})
  open('Agents')
  expect(screen.getByText('Waiting for diagnostic data...')).toBeTruthy()

  push({ a, b, c })
  expect(shownAgent()).toBe('Agent a')
  open('project b')
  // Another push with the same projects must not move the choice back to the first one.
  push({ a, b, c })
  expect(shownAgent()).toBe('Agent b')
  // Once b is gone, the first remaining project is expected in its place.
  push({ a, c })
  expect(shownAgent()).toBe('Agent a')
  push({ c })
  expect(shownAgent()).toBe('Agent c')
  // With a single project left there is nothing to choose, and its name is expected to disappear.
  expect(screen.queryByText('project c')).toBeNull()
  push({})
  expect(screen.getByText('Waiting for diagnostic data...')).toBeTruthy()
})
