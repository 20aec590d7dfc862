// @vitest-environment happy-dom
import { act, fireEvent, screen, waitFor } from '@testing-library/react'
import { type ChatToolCall, useTabViewStore } from '@ui/session/conversation'
import { expect, it, onTestFinished, vi } from 'vitest'
import { createToolCall } from '../../../../test/builders/chat'
import { mainProcess } from '../../../../test/builders/page-main-process'
import { renderPage } from '../../../../test/builders/render-page'
import { EditMessage } from './edit-message'
import { excerptAroundText, findClosestLineRun, parseCatNExcerpt } from './excerpt'

/**
 * Has no line break at the end, so a test that needs one adds it.
 */
const numbered = (count: number) => Array.from({ length: count }, (_, index) => `line ${index + 1};`).join('\n')
const preview = (call: ChatToolCall) => <EditMessage tabId="t" worktreePath="/wt" call={call} />
/**
 * Reads the line numbers off the drawn rows, in document order. A narrower selector picks out the
 * marked rows.
 */
const shownLines = (selector = '[data-line]') =>
  [...document.querySelectorAll<HTMLElement>(selector)].map(({ dataset }) => Number(dataset.line))

it.each([
  { searched: 'line 1;', total: 3, startLine: 1, length: 3 },
  { searched: 'line 10;\nline 11;\nline 12;', total: 20, startLine: 8, length: 8 },
  { searched: 'line 20;', total: 20, startLine: 13, length: 8 },
])('centres the excerpt on $searched', ({ searched, total, ...expected }) => {
  // The final line break must not count as a further line, or the window at the end of the file
  // would shift by one.
  const excerpt = excerptAroundText(`${numbered(total)}\n`, searched, 8)
  expect({ startLine: excerpt?.startLine, length: excerpt?.lines.length }).toEqual(expected)
})

it('reads the lines that a result quotes, and finds the new text nearest to their middle', () => {
  const result = "Done. Here's the result of running `cat -n` on it:\n\n    7\ta\n    8\t\tb\nend\n    9\tc"
  expect(parseCatNExcerpt(result)).toEqual({ startLine: 7, lines: ['a', '\tb'] })
  expect(parseCatNExcerpt(result.replaceAll('\n', '\r\n'))).toBeUndefined()
  // Six lines have their middle at index 3. The matches at 0, 3 and 5 are 3, 0 and 2 away from it,
  // so the second one counts.
  expect(findClosestLineRun([...'xabxcx'], ['x'])).toEqual({ start: 3, end: 4 })
})

it('shows an edit within its file and leads to the diff', async () => {
  mainProcess.answer('readFile', (path) => (path === '/wt/src/a.ts' ? numbered(20) : Promise.reject(new Error('Gone'))))
  const edit = (file_path: string) => createToolCall('Edit', { file_path, old_string: 'x', new_string: 'line 10;' })
  const { rerender } = renderPage(preview(edit('src/a.ts')))
  await waitFor(() => expect(shownLines()).toEqual([7, 8, 9, 10, 11, 12, 13, 14]))
  expect(shownLines('[data-inserted]')).toEqual([10])

  // Reading this file fails, which leaves no excerpt and therefore just the link.
  rerender(preview(edit('/wt/gone.ts')))
  fireEvent.click(await screen.findByText('View full diff →'))
  expect(useTabViewStore.getState().tabs.get('t')).toMatchObject({ userView: 'changes', requestedDiffFile: 'gone.ts' })
})

// 2000 ms at 70 ms a line leave room for 28 of the 40 lines.
it('reveals a write line by line only when it is seen to complete', () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const write = createToolCall('Write', { file_path: '/wt/a.txt', content: numbered(40) })
  // The call has to be drawn while in progress, though nothing shows yet, because the animation
  // starts on the change of status.
  const { rerender, unmount } = renderPage(preview({ ...write, status: 'in-progress' }))
  expect(screen.queryByText('a.txt')).toBeNull()

  rerender(preview(write))
  expect(shownLines()).toEqual([1])
  // 27 intervals of 70 ms bring the 28th line, with the seven before it still in view.
  act(() => vi.advanceTimersByTime(1890))
  expect(shownLines()).toEqual([21, 22, 23, 24, 25, 26, 27, 28])
  // The step at 1960 ms has no frame, which ends the animation and goes back to the first eight
  // lines.
  act(() => vi.advanceTimersByTime(70))
  expect(shownLines()).toEqual([1, 2, 3, 4, 5, 6, 7, 8])
  screen.getByText('+32 more lines · click to view full diff')

  unmount()
  // Drawn anew, the call is complete from the start, so nothing is played.
  renderPage(preview(write))
  expect(shownLines()).toHaveLength(8)
})
