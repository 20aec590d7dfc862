// @vitest-environment happy-dom
import { ErrorService } from '@shared/schema/havrindel/v1/error_pb'
import { fireEvent, screen } from '@testing-library/react'
import { expect, it, vi } from 'vitest'
import { mainProcess } from '../../../../test/builders/page-main-process'
import { renderPage } from '../../../../test/builders/render-page'
import { ErrorBoundary } from './error-boundary'

let broken = true
function Panel() {
  if (broken) throw new Error('no such tab')
  return 'content'
}

it('reports a panel that fails, and shows it again when the user dismisses the error', async () => {
  const logged = vi.fn((_: object) => ({}))
  mainProcess.answerCall(ErrorService.method.logError, logged)
  vi.spyOn(console, 'error').mockImplementation(() => {})
  renderPage(
    <ErrorBoundary name="Panel" fallback="inline">
      <Panel />
    </ErrorBoundary>,
  )

  expect(screen.getByRole('alert').textContent).toContain('no such tab')
  await vi.waitFor(() => expect(logged).toHaveBeenCalledOnce())
  expect(logged.mock.lastCall?.[0]).toMatchObject({
    message: 'no such tab',
    componentName: 'Panel',
    stack: expect.stringContaining('\n\n--- Component Stack ---\n'),
  })

  broken = false
  fireEvent.click(screen.getByText('Dismiss'))
  expect(screen.getByText('content')).toBeTruthy()
})
