// @vitest-environment happy-dom
import { ErrorService } from '@shared/schema/havrindel/v1/error_pb'
import { act, fireEvent, screen } from '@testing-library/react'
import { expect, it, onTestFinished, vi } from 'vitest'
import { mainProcess } from '../../../../test/builders/page-main-process'
import { renderPage } from '../../../../test/builders/render-page'
import { showGlobalError, watchUncaughtErrors } from './error-reporting'
import { GlobalErrorModal } from './global-error-modal'

const shown = () => screen.queryByRole('dialog')?.querySelector('pre')?.textContent
const raise = (message: string) => act(() => showGlobalError(message))

it('shows the first of several errors, and none right after it was dismissed', () => {
  let now = 5000
  const clock = vi.spyOn(Date, 'now').mockImplementation(() => now)
  onTestFinished(() => clock.mockRestore())
  mainProcess.answer('openConsole', () => undefined)
  renderPage(<GlobalErrorModal />)
  raise('first')
  raise('second')
  expect(shown()).toBe('first')

  fireEvent.click(screen.getByText('Dismiss'))
  now += 999
  raise('third')
  expect(shown()).toBeUndefined()
  now += 1
  raise('fourth')
  expect(shown()).toBe('fourth')

  fireEvent.click(screen.getByText('Open Console'))
  expect(shown()).toBeUndefined()
  expect(mainProcess.sent).toContainEqual(['openConsole'])
})

it('reports what nobody catches, or logs it where reporting fails', async () => {
  const reported: unknown[] = []
  mainProcess.answerCall(ErrorService.method.logError, ({ message, stack, componentName }) => {
    reported.push([componentName, message, stack])
    return Promise.reject(new Error('closed'))
  })
  watchUncaughtErrors()
  window.dispatchEvent(Object.assign(new Event('unhandledrejection'), { reason: 'plain text' }))
  window.dispatchEvent(
    new ErrorEvent('error', { message: 'ResizeObserver loop completed with undelivered notifications.' }),
  )
  window.dispatchEvent(new ErrorEvent('error', { error: Object.assign(new Error('broken'), { stack: 'at x' }) }))

  await expect.poll(() => mainProcess.sent.filter(([member]) => member === 'emitLog')).toHaveLength(2)
  expect(reported).toEqual([
    ['unhandledrejection', 'plain text', ''],
    ['window.onerror', 'broken', 'at x'],
  ])
})
