// @vitest-environment happy-dom
import { Notifications } from '@mantine/notifications'
import type { SandboxStatusEvent } from '@shared/sandboxes'
import { act, fireEvent, screen } from '@testing-library/react'
import { expect, it } from 'vitest'
import { mainProcess } from '../../../../../test/builders/page-main-process'
import { renderPage } from '../../../../../test/builders/render-page'
import { SandboxStatusBadge } from './sandbox-status-badge'
import { formatUptime } from './sandbox-status-store'

const push = (event: Omit<SandboxStatusEvent, 'sandboxName'>) =>
  act(() => mainProcess.push('sandbox.onStatusChanged', { sandboxName: 'box', ...event }))

it('follows a sandbox from running through a failure to its stop', async () => {
  mainProcess.answer('sandbox.getStatus', () => ({ status: 'running', holderPid: 42 }))
  mainProcess.answer('sandbox.checkHealth', () => ({ healthy: false, error: 'No answer' }))
  renderPage(
    <>
      <SandboxStatusBadge sandboxName="box" />
      <Notifications />
    </>,
  )
  fireEvent.click(await screen.findByRole('button', { name: 'Running' }))
  await screen.findByText('Holder PID: 42')
  expect(screen.queryByText('Restart')).toBeNull()
  fireEvent.click(screen.getByText('Check Health'))
  await screen.findByText('No answer')

  push({ status: 'degraded', lastError: 'Disk full' })
  fireEvent.click(screen.getByRole('button', { name: 'Disk full' }))
  fireEvent.click(await screen.findByText('Restart'))
  expect(mainProcess.sent).toContainEqual(['sandbox.restart', 'box'])

  push({ status: 'stopped' })
  expect(screen.queryByRole('button', { name: /Disk full|Stopped/ })).toBeNull()
})

it.each([
  [undefined, 'N/A'],
  [-59, '59m'],
  [-61, '1h 1m'],
])('writes a start at minute %s as the uptime %s', (minute, text) => {
  expect(formatUptime(minute && minute * 60_000, 0)).toBe(text)
})
