import { EventEmitter } from 'node:events'
import { expect, it, vi } from 'vitest'
import { createTestShell } from '../../../../test/builders/desktop-shell'
import { registerLifecycleHandlers } from './quit'
import { Teardown } from './teardown'

it.each([
  { about: 'a window that can answer', crashed: [true, false], held: true, asked: [2], steps: [] },
  { about: 'nobody when all pages have crashed', crashed: [true, true], held: true, steps: ['end sessions', 'quit'] },
  { about: 'nobody when no window is open', crashed: [], held: false, steps: [] },
])('a quit asks $about', async ({ crashed, held, asked = [], steps }) => {
  const notices = new EventEmitter()
  const done: string[] = []
  const { shell, endpoint, windows, told } = createTestShell({
    on: notices.on.bind(notices) as never,
    onWillQuit() {},
    quit: () => void done.push('quit'),
  })
  let quitting = false
  registerLifecycleHandlers({
    ...{ shell, endpoint },
    log() {},
    platform: 'linux',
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
  for (const _ of crashed) {
    shell.createWindow({ width: 1, height: 1, backgroundColor: '', content: { kind: 'html', html: '' } })
  }
  await vi.waitFor(() => expect(windows.every(({ loaded }) => loaded)).toBe(true))
  for (const [index, window] of windows.entries()) window.crashed = crashed[index] ?? false

  const hold = vi.fn()
  notices.emit('before-quit', { hold })
  await vi.waitFor(() => expect(done).toEqual(steps))
  expect(hold.mock.calls.length > 0).toBe(held)
  expect(told('onQuitConfirm').map(([id]) => id)).toEqual(asked)
})
