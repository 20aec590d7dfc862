import { Notices } from '@main/desktop/notices'
import type { UpdaterNotices } from '@main/desktop/shell'
import { expect, it, onTestFinished, vi } from 'vitest'
import { startService } from '../../../../test/builders/http-server'
import { createAutoUpdater } from './auto-updater'

function start({ platform = 'darwin', updateBaseUrl = 'https://feed.invalid', isPackaged = true, button = 1 } = {}) {
  const notices = new Notices<UpdaterNotices>()
  const updater = { on: notices.on.bind(notices), setFeed: vi.fn(), check: vi.fn(), quitAndInstall: vi.fn() }
  const seen = { dialogs: [] as string[], quitting: [] as boolean[], states: [] as object[] }
  const updates = createAutoUpdater({
    shell: {
      isPackaged,
      updater,
      async showMessage({ title, message }) {
        seen.dialogs.push(['Update Ready', 'Updates Not Available'].includes(title) ? message : title)
        return button
      },
    },
    updateBaseUrl,
    build: { platform, arch: 'x64', version: '1.0.0.4' },
    setQuitting: (quitting) => void seen.quitting.push(quitting),
    onStateChange: (state) => void seen.states.push(state),
  })
  updates.initAutoUpdater()
  onTestFinished(updates.dispose)
  return { updates, updater, notices, seen }
}

it.each([
  { build: { isPackaged: false }, says: 'not available in development builds' },
  { build: { updateBaseUrl: '' }, says: 'does not update itself' },
])('checks nothing with $build', async ({ build, says }) => {
  const { updates, updater, seen } = start(build)
  await updates.checkForUpdates()
  expect([seen.dialogs, updater.setFeed.mock.calls, updater.check.mock.calls]).toEqual([
    [expect.stringContaining(says)],
    [],
    [],
  ])
})

it('checks after five seconds and every ten minutes, and reports the outcome of manual checks only', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const { updates, updater, notices, seen } = start()
  expect(updater.setFeed).toHaveBeenCalledWith({
    url: 'https://feed.invalid/darwin/x64/latest.json',
    serverType: 'json',
  })
  await vi.advanceTimersByTimeAsync(600_000)
  expect(updater.check).toHaveBeenCalledTimes(2)
  notices.emit('not-available')
  notices.emit('error', new Error('offline'))
  expect(seen.dialogs).toEqual([])

  await updates.checkForUpdates()
  notices.emit('not-available')
  await updates.checkForUpdates()
  notices.emit('error', new Error('offline'))
  expect(seen.dialogs).toEqual(['No Updates Available', 'Update Check Failed'])
})

it.each([
  { feed: { version: '1.0.0.4' }, checks: 0, dialogs: ['No Updates Available'] },
  { feed: { version: '1.1.0.4' }, checks: 1, dialogs: [] },
  { feed: {}, checks: 1, dialogs: [] },
  { feed: 404, checks: 1, dialogs: [] },
])('on Windows a feed that answers $feed leads to $checks checks', async ({ feed, checks, dialogs }) => {
  const { url } = await startService({ 'GET /win32/x64/latest.json': feed })
  const { updates, updater, seen } = start({ platform: 'win32', updateBaseUrl: url })
  await updates.checkForUpdates()
  expect([updater.check.mock.calls.length, seen.dialogs]).toEqual([checks, dialogs])
})

it('offers a downloaded update again after "Later", without another check', async () => {
  const { updates, updater, notices, seen } = start()
  notices.emit('downloaded', undefined)
  await updates.checkForUpdates()
  const offer = 'A new version is ready. Restart now?'
  expect(seen).toEqual({ dialogs: [offer, offer], quitting: [], states: [{ downloaded: true }] })
  expect(updater.check).not.toHaveBeenCalled()
})

it('asks before quitting again when the install does not start', async () => {
  const { updater, notices, seen } = start({ button: 0 })
  notices.emit('downloaded', '1.1')
  await vi.waitFor(() => expect(updater.quitAndInstall).toHaveBeenCalled())
  notices.emit('error', new Error('The signature is wrong'))
  expect(seen).toMatchObject({ dialogs: ['A new version (1.1) is ready. Restart now?'], quitting: [true, false] })
})
