// @vitest-environment happy-dom
import { LOG_BUFFER_CAPACITY, type LogEntry } from '@shared/log-entry'
import { act, fireEvent, screen } from '@testing-library/react'
import { expect, it } from 'vitest'
import { mainProcess } from '../../../../test/builders/page-main-process'
import { renderPage } from '../../../../test/builders/render-page'
import { appendEntries, blockKey, type LogBlocks } from './log-blocks'
import { LogList } from './log-list'

/**
 * `then` is no valid date, so the row shows it unchanged, whatever the time zone.
 */
const entry = (message: string, more: Partial<LogEntry> = {}): LogEntry => ({
  timestamp: 'then',
  level: 'info',
  category: 'git',
  subcategory: 'fetch',
  message,
  ...more,
})
/**
 * A row puts only its message in a `<b>`, so this reads the messages in document order.
 */
const shown = () => [...document.querySelectorAll('b')].map(({ textContent }) => textContent)

it('shows the log so far, and then every entry once and in order', async () => {
  // Replaced by the promise's `resolve` when the page asks for the buffer, so the test decides
  // when loading ends.
  let answer = (_: LogEntry[]) => {}
  mainProcess.answer('getConsoleBuffer', () => new Promise<LogEntry[]>((resolve) => (answer = resolve)))
  renderPage(<LogList />)
  // Arrives before the buffer does, yet must come out after the 250 older entries, which fill more
  // than two blocks.
  mainProcess.push('subscribeConsole', entry('while loading'))
  const before = Array.from({ length: 250 }, (_, index) => `${index}`)
  await act(async () => answer(before.map((message) => entry(message))))
  expect(shown()).toEqual([...before, 'while loading'])

  // Both may be drawn in the same animation frame, so waiting for the second one is enough.
  for (const message of ['x', 'y']) mainProcess.push('subscribeConsole', entry(message))
  await screen.findByText('y')
  expect(shown()).toEqual([...before, 'while loading', 'x', 'y'])
})

// One at a time fills a block step by step, 37 at a time crosses the borders between blocks of
// 100, and 12,000 arrive in a single call.
it.each([1, 37, 12_000])('keeps only the newest entries when they arrive %i at a time', (batch) => {
  const all = Array.from({ length: 12_000 }, (_, index) => entry(`${index}`))
  let blocks: LogBlocks = []
  for (let start = 0; start < all.length; start += batch)
    blocks = appendEntries(blocks, all.slice(start, start + batch))
  blocks = appendEntries(blocks, [entry('last')])

  // The slice takes one entry less than the capacity, and `last` fills the remaining place.
  expect(blocks.flatMap(({ entries }) => entries)).toEqual([...all.slice(1 - LOG_BUFFER_CAPACITY), entry('last')])
  // Two blocks with the same key would be mixed up by React.
  expect(new Set(blocks.map(blockKey)).size).toBe(blocks.length)
})

it('expands the data of a log entry', async () => {
  // `bare` has an empty error and no data, so it must get no button; `findByRole` would fail if it
  // found two.
  const entries = [entry('bare', { error: '' }), entry('broken', { error: 'at x\n  at y', data: { id: 1 } })]
  mainProcess.answer('getConsoleBuffer', () => entries)
  renderPage(<LogList />)
  const details = await screen.findByRole('button', { name: 'Details' })
  const blocks = () => [...document.querySelectorAll('pre')].map(({ textContent }) => textContent)
  expect(blocks()).toEqual([])
  fireEvent.click(details)
  expect(blocks()).toEqual(['at x\n  at y', '{\n  "id": 1\n}'])
})

it('shows an empty state until the first entry arrives', async () => {
  mainProcess.answer('getConsoleBuffer', () => [])
  renderPage(<LogList />)
  await screen.findByText('No log entries yet. Service calls will appear here.')
  mainProcess.push('subscribeConsole', entry('first'))
  await screen.findByText('first')
  expect(screen.queryByText(/No log entries/)).toBeNull()
})
