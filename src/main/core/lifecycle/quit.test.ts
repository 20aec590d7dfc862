/*
 * Tests when the application quits and whom it asks first. The shell's notices are emitted by
 * hand, and the sessions' end and the quit are recorded in order instead of being carried out.
 */
import { EventEmitter } from 'node:events'
import { expect, it, vi } from 'vitest'
import { createTestShell } from '../../../../test/builders/desktop-shell'
import { registerLifecycleHandlers } from './quit'
import { Teardown } from './teardown'

function createLifecycle(platform: string, hasNativeMenu = false) {
  const notices = new EventEmitter()
  const done: string[] = []
  const test = createTestShell({
    hasNativeMenu,
    on: notices.on.bind(notices) as never,
    // The teardown is never registered, so these tests end at the call of quit.
    onWillQuit() {},
    quit: () => void done.push('quit'),
  })
  const { shell, endpoint } = test
  // This is real state because a confirmed quit sets it and the listeners read it back.
  let quitting = false
  registerLifecycleHandlers({
    ...{ shell, endpoint, platform },
    log() {},
    isInitialized: () => true,
    isQuitting: () => quitting,
    setQuitting: () => {
      quitting = true
    },
    flushWindowStates() {},
    endAllSessions: async () => void done.push('end sessions'),
    endWindowSessions: async () => {},
    teardown: new Teardown(() => {}),
    host: new EventEmitter() as never,
  })
  return { ...test, notices, done }
}

// The application counts as initialized in each case, so platform and menu alone decide: only
// macOS with a native menu goes on without windows.
it.each([
  { platform: 'linux', hasNativeMenu: false, quits: true },
  { platform: 'darwin', hasNativeMenu: false, quits: true },
  { platform: 'darwin', hasNativeMenu: true, quits: false },
])('quits with its last window: $platform, native menu: $hasNativeMenu', ({ platform, hasNativeMenu, quits }) => {
  const { notices, done } = createLifecycle(platform, hasNativeMenu)
  notices.emit('all-windows-closed')
  expect(done).toEqual(quits ? ['quit'] : [])
})

// Each entry of crashed makes one window. In the first case window 1 has crashed, so window 2 is
// asked and nothing ends until it answers. In the second nobody can answer, so the quit is held
// and confirmed at once. In the third it is not held and simply goes on.
it.each([
  { about: 'a window that can answer', crashed: [true, false], held: true, asked: [2], steps: [] },
  { about: 'nobody when all pages have crashed', crashed: [true, true], held: true, steps: ['end sessions', 'quit'] },
  { about: 'nobody when no window is open', crashed: [], held: false, steps: [] },
])('a quit asks $about', async ({ crashed, held, asked = [], steps }) => {
  const { shell, notices, done, windows, told } = createLifecycle('linux')
  for (const _ of crashed) {
    shell.createWindow({ width: 1, height: 1, backgroundColor: '', content: { kind: 'html', html: '' } })
  }
  // A page that is still loading is not asked either, so loading must be over for the crash alone
  // to decide.
  await vi.waitFor(() => expect(windows.every(({ loaded }) => loaded)).toBe(true))
  for (const [index, window] of windows.entries()) window.crashed = crashed[index] ?? false

  const hold = vi.fn()
  notices.emit('before-quit', { hold })
  // The sessions' end is awaited before quit is called, so the steps are not complete when emit
  // returns.
  await vi.waitFor(() => expect(done).toEqual(steps))
  expect(hold.mock.calls.length > 0).toBe(held)
  expect(told('onQuitConfirm').map(([id]) => id)).toEqual(asked)
})
