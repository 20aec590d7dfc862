import { logger } from '@main/core/logging/logger'
import type { WindowEndpoint } from '@main/core/window-bridge/window-endpoint'
import type { DesktopShell, ShellWindow } from '@main/desktop/shell'
import type { Teardown } from './teardown'

interface LifecycleNeeds {
  shell: DesktopShell
  endpoint: WindowEndpoint
  log(text: string): void
  platform: string
  isInitialized(): boolean
  isQuitting(): boolean
  setQuitting(): void
  /** Notes the open project windows and their places, so that the next start reopens them. */
  flushWindowStates(): void
  /** End agents, terminals and sandboxes of every window, or of one; they wait a few seconds at most. */
  endAllSessions(): Promise<void>
  endWindowSessions(window: ShellWindow): Promise<void>
  teardown: Teardown
  host: Pick<NodeJS.Process, 'on'>
}

export interface Lifecycle {
  /** Pages whose user has confirmed the close; the window's close handler takes the entry out. */
  closingConfirmed: Set<number>
  quitConfirmed(): Promise<void>
  closeConfirmed(window: ShellWindow): Promise<void>
}

const SIGNAL_ECHO_MS = 1000

/** Asks for confirmation before quitting, then runs the teardown steps in order. */
export function registerLifecycleHandlers(needs: LifecycleNeeds): Lifecycle {
  const { shell, endpoint, log, isQuitting, host } = needs
  const closingConfirmed = new Set<number>()

  async function quitConfirmed(): Promise<void> {
    saveWindowStates()
    needs.setQuitting()
    await ignoringFailure('quit', needs.endAllSessions())
    shell.quit()
  }

  async function closeConfirmed(window: ShellWindow): Promise<void> {
    if (window.destroyed) return
    await ignoringFailure('close', needs.endWindowSessions(window))
    closingConfirmed.add(window.id)
    window.close()
  }

  function saveWindowStates(): void {
    try {
      needs.flushWindowStates()
    } catch (error) {
      // A database that cannot be written must not keep the application from quitting.
      logger.error('lifecycle', 'flushWindowStates', 'Window states were not saved', error)
    }
  }

  shell.on('before-quit', (event) => {
    log(`LIFECYCLE: before-quit fired — isQuitting=${isQuitting()}`)
    if (isQuitting()) return
    saveWindowStates()
    if (!shell.windows().some(({ visible }) => visible)) return
    event.hold()
    const window = windowToAsk(shell)
    // Unconfirmed, the quit would end at the first crashed window that closes.
    if (!window) return void quitConfirmed()
    window.focus()
    endpoint.push(window, 'onQuitConfirm')
  })
  endpoint.on('confirmQuit', () => void quitConfirmed())
  endpoint.on('cancelQuit', () => {})
  endpoint.on('confirmCloseWindow', (window) => void closeConfirmed(window))
  endpoint.on('cancelCloseWindow', () => {})

  shell.on('all-windows-closed', () => {
    const initialized = needs.isInitialized()
    log(
      `LIFECYCLE: window-all-closed fired — appInitialized=${initialized}, platform=${needs.platform}, isQuitting=${isQuitting()}`,
    )
    const alive = shell.windows().filter((window) => window.visible).length
    if (alive > 0) return logger.debug('lifecycle', 'windowAllClosed', `Suppressed — ${alive} window(s) still alive`)
    // On macOS an initialized application stays in the menu bar, from where the user can open a window or quit.
    const staysInMenuBar = initialized && needs.platform === 'darwin' && shell.hasNativeMenu
    if (!staysInMenuBar || isQuitting()) shell.quit()
  })

  shell.onWillQuit(async () => {
    log('LIFECYCLE: will-quit fired — app is about to quit')
    await needs.teardown.run()
  })

  // A terminal's Ctrl+C and a system that shuts down have asked the user already. A second signal does not wait for the
  // agents, unless it is the echo of the first: npm passes on what the terminal has sent to everyone.
  let firstSignalAt = 0
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
    host.on(signal, () => {
      log(`LIFECYCLE: ${signal} received`)
      if (!firstSignalAt) {
        firstSignalAt = Date.now()
        void quitConfirmed()
      } else if (Date.now() - firstSignalAt > SIGNAL_ECHO_MS) shell.quit()
    })
  }
  return { closingConfirmed, quitConfirmed, closeConfirmed }
}

/** A window whose page can show the question; a crashed, hidden or still loading one would hold the quit for ever. */
function windowToAsk(shell: DesktopShell): ShellWindow | undefined {
  const able = (window: ShellWindow | undefined) => window?.usable && window.visible
  const focused = shell.focusedWindow()
  return able(focused) ? focused : shell.windows().find(able)
}

async function ignoringFailure(step: string, work: Promise<void>): Promise<void> {
  try {
    await work
  } catch (error) {
    logger.error('lifecycle', step, 'Some agents or terminals did not end in order', error)
  }
}
