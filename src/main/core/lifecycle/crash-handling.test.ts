/*
 * Drives the crash handlers with plain event emitters instead of the real process and shell. Log
 * lines, the error box and the exit go into one array, so the tests check their order as well as
 * their content.
 */
import { EventEmitter } from 'node:events'
import { existsSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { DesktopShell, ShellNotices, ShellWindow } from '@main/desktop/shell'
import { expect, it } from 'vitest'
import { installCrashHandlers, startCrashReporter } from './crash-handling'

const failure = new Error('boom')
const recorded = ['Uncaught exception: boom', failure.stack]
/**
 * The box has to come before the exit, which would leave no time to show it.
 */
const end = ['box: Unexpected Error: boom\n\nThe application will now exit.', 'exit 1']

it.each([
  {
    about: 'is survived while a window is open',
    windows: 1,
    done: [...recorded, 'Suppressed fatal exit — 1 window(s) still alive'],
  },
  {
    about: 'is survived while quitting',
    windows: 0,
    quitting: true,
    done: [...recorded, 'Suppressed fatal exit — app is quitting'],
  },
  { about: 'ends the process otherwise', windows: 0, done: [...recorded, ...end] },
  { about: 'ends the process without a screen, too', windows: 0, noScreen: true, done: [...recorded, ...end] },
])('an error that nobody caught $about', ({ windows, quitting = false, noScreen, done }) => {
  const { host, steps } = install(windows, quitting, noScreen)
  // The listener works synchronously, so all steps are there when emit returns.
  host.emit('uncaughtException', failure)
  expect(steps).toEqual(done)
})

it('only records a rejection that nobody caught', () => {
  const { host, steps } = install(0)
  // No window is open, yet no exit step may follow: unlike an exception, a rejection does not end
  // the process.
  host.emit('unhandledRejection', failure)
  host.emit('unhandledRejection', 'plain')
  expect(steps).toEqual([`Unhandled rejection: boom\n${failure.stack}`, 'Unhandled rejection: plain'])
})

it('records which processes of the shell have gone', () => {
  // Only the parent exists beforehand, so finding the inner folder shows that the reporter has
  // made it.
  const parent = mkdtempSync(join(tmpdir(), 'crashes-'))
  const notices = new EventEmitter()
  // The method is taken off its emitter and would lose its this without bind.
  const shell = { on: notices.on.bind(notices) } as unknown as DesktopShell
  const lines: string[] = []
  startCrashReporter({ startupLog: { log: (text) => lines.push(text) }, shell, folder: join(parent, 'dumps') })
  expect(existsSync(join(parent, 'dumps'))).toBe(true)
  rmSync(parent, { recursive: true })

  const tell = <N extends keyof ShellNotices>(notice: N, ...args: ShellNotices[N]) => notices.emit(notice, ...args)
  // The listener ignores the window, so an empty object will do.
  tell('page-gone', {} as ShellWindow, { reason: 'crashed', exitCode: 139 })
  // Neither child is of type browser, which would set the exit code of the test run itself.
  tell('child-gone', { type: 'GPU', reason: 'killed', exitCode: 9 })
  tell('child-gone', { type: 'Utility', reason: 'oom', exitCode: 5, name: 'Network Service' })
  expect(lines).toEqual([
    'Crash reporter started',
    'Render process gone: reason=crashed, exitCode=139',
    'Child process gone: type=GPU, reason=killed, exitCode=9',
    'Child process gone: type=Utility, reason=oom, exitCode=5, name=Network Service',
  ])
})

/**
 * Installs the handlers on a fake process and returns it with the recorded steps.
 */
function install(windows: number, quitting = false, noScreen = false) {
  const steps: string[] = []
  const host = Object.assign(new EventEmitter(), {
    // Unlike the real exit this one returns, so the test can go on and look at the steps.
    exit: (code?: number | string | null) => steps.push(`exit ${code}`) as never,
  })
  installCrashHandlers({
    startupLog: { log: (text) => steps.push(text) },
    shell: {
      // Only the length of this array is read, so its slots can stay empty.
      windows: () => Array<ShellWindow>(windows),
      showErrorBox: (title, text) => {
        steps.push(`box: ${title}: ${text}`)
        // The attempt is noted before it fails, so the expected steps equal those with a screen,
        // and the exit must still follow.
        if (noScreen) throw new Error('No display')
      },
    },
    isQuitting: () => quitting,
    host: host as unknown as NodeJS.Process,
  })
  return { host, steps }
}
