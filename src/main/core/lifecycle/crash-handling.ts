/*
 * Handles failures that no other code caught and records crashes of the shell's processes.
 * installCrashHandlers listens on the host process and decides between going on and exiting;
 * startCrashReporter listens to the shell and only records, apart from setting an exit code when
 * the browser process is gone. Both write to the startup log.
 */
import { mkdirSync } from 'node:fs'
import { errorText } from '@main/core/logging/logger'
import type { StartupLog } from '@main/core/logging/startup-log'
import type { DesktopShell } from '@main/desktop/shell'

interface CrashHandlersNeeds {
  startupLog: StartupLog
  shell: Pick<DesktopShell, 'windows' | 'showErrorBox'>
  isQuitting(): boolean
  host: Pick<NodeJS.Process, 'on' | 'exit'>
}

/** An uncaught error ends the process only when no window is open. */
export function installCrashHandlers(needs: CrashHandlersNeeds): void {
  const { startupLog, shell, isQuitting, host } = needs

  // With a listener in place Node no longer ends the process by itself, so the exit below has to
  // be explicit.
  host.on('uncaughtException', (error: unknown) => {
    // JavaScript can throw any value; throw 'x' gives the message x and no stack.
    const { message, stack } = error instanceof Error ? error : { message: String(error), stack: undefined }
    startupLog.log(`Uncaught exception: ${message}`)
    if (stack) startupLog.log(stack)
    // An exit at this point would cut off the shutdown that is already running.
    if (isQuitting()) {
      startupLog.log('Suppressed fatal exit — app is quitting')
      return
    }
    // Hidden windows count as well.
    const alive = shell.windows().length
    if (alive > 0) {
      startupLog.log(`Suppressed fatal exit — ${alive} window(s) still alive`)
      return
    }
    // Without a display the box may throw; the exit stands outside the try so that it is reached
    // regardless.
    try {
      shell.showErrorBox('Unexpected Error', `${message}\n\nThe application will now exit.`)
    } catch {
      // The log has it already.
    }
    host.exit(1)
  })

  // This listener also keeps Node from turning the rejection into an uncaught exception.
  host.on('unhandledRejection', (reason) => {
    const text = reason instanceof Error && !reason.stack ? reason.message : errorText(reason)
    startupLog.log(`Unhandled rejection: ${text}`)
  })
}

interface CrashReporterNeeds {
  startupLog: StartupLog
  shell: Pick<DesktopShell, 'on'>
  /** Where the shell's processes leave their native reports. Nothing sends them anywhere. */
  folder: string
}

export function startCrashReporter({ startupLog, shell, folder }: CrashReporterNeeds): void {
  // With recursive, a folder that already exists is no error. The mode gives access to the owner
  // alone and applies only to folders made here.
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  startupLog.log('Crash reporter started')
  shell.on('page-gone', (_window, { reason, exitCode }) =>
    startupLog.log(`Render process gone: reason=${reason}, exitCode=${exitCode}`),
  )
  shell.on('child-gone', ({ type, reason, exitCode, name }) => {
    startupLog.log(
      `Child process gone: type=${type}, reason=${reason}, exitCode=${exitCode}${name ? `, name=${name}` : ''}`,
    )
    // No window is left to say why all of them are gone.
    if (type !== 'browser') return
    console.error('The browser behind the windows has crashed. The next start reopens them.')
    // This does not end the process; it sets the code reported once it ends.
    process.exitCode = 1
  })
}
