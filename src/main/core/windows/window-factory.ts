import { readFileSync } from 'node:fs'
import type { WindowEndpoint } from '@main/core/window-bridge/window-endpoint'
import type { DesktopShell, ShellWindow } from '@main/desktop/shell'
import type { ColorSchemeState } from './color-scheme'
import { clampToScreen, startupWindowSize } from './geometry'
import type { SecondaryWindowOptions, WindowManager } from './window-manager'

interface WindowFactoryNeeds {
  shell: DesktopShell
  endpoint: WindowEndpoint
  colors: ColorSchemeState
  log(text: string): void
  /** The registry exists only once the services do; the first window opens before that. */
  windowManager(): WindowManager | undefined
  isQuitting(): boolean
  platform: string
  defaultShell: string
  icon: string | undefined
  splash: { html: string; logoPath: string }
}

const STARTUP_ROUTE = '/startup'
const STARTUP_MINIMUM = { minWidth: 1024, minHeight: 700 }

export type WindowFactory = ReturnType<typeof createWindowFactory>

/** Makes every window that shows one of the application's pages, and the splash window of a failed start. */
export function createWindowFactory(needs: WindowFactoryNeeds) {
  const { shell, endpoint, colors, log } = needs
  const detachers = new WeakMap<ShellWindow, () => void>()

  function createSecondaryWindow(options: SecondaryWindowOptions): ShellWindow {
    const { route, title, bootSkeleton = false } = options
    log(`WINDOW: creating window route=${route} title=${title ?? '(none)'} ${options.width}x${options.height}`)
    const positioned = options.x !== undefined && options.y !== undefined
    const scheme = colors.currentColorScheme
    const window = shell.createWindow({
      ...clampToScreen(options.width, options.height, shell.workAreas()),
      ...(positioned && { x: options.x, y: options.y }),
      minWidth: options.minWidth,
      minHeight: options.minHeight,
      title,
      backgroundColor: colors.windowBgColor,
      icon: needs.icon,
      content: {
        kind: 'app',
        route,
        start: {
          colorScheme: scheme,
          bootSkeleton,
          platform: needs.platform,
          defaultShell: needs.defaultShell,
          nativeMenu: shell.hasNativeMenu,
        },
        rootAttributes: bootSkeleton ? skeletonAttributes(scheme) : {},
      },
    })
    window.on('maximize', (maximized) => endpoint.push(window, 'windowControls.onMaximizeChange', maximized))
    window.on('loaded', () => log(`WINDOW: loaded route=${route}`))
    return window
  }

  /** The first window, made before any service exists. */
  function createLaunchWindow(): ShellWindow {
    const size = startupWindowSize(shell.workAreas())
    log(`STARTUP: creating launch window ${size.width}x${size.height} before bootstrap`)
    const options = { route: STARTUP_ROUTE, ...size, title: 'Ivra', ...STARTUP_MINIMUM, bootSkeleton: true }
    const window = createSecondaryWindow(options)
    attachStartupCloseBehavior(window)
    return window
  }

  function showStartupWindow(): void {
    log('STARTUP: showStartupWindow called')
    const manager = needs.windowManager()
    if (!manager) return
    if (manager.isOpen(STARTUP_ROUTE)) {
      log('STARTUP: startup window already open — focusing')
      manager.open(STARTUP_ROUTE)
      return
    }
    const size = startupWindowSize(shell.workAreas())
    log(`STARTUP: startup window size=${size.width}x${size.height}`)
    attachStartupCloseBehavior(manager.open(STARTUP_ROUTE, { ...size, title: 'Ivra', ...STARTUP_MINIMUM }))
  }

  /**
   * Closing the start-up window ends the application when nothing else is on screen. The quit is asked for when the
   * window has gone, however it went, so that it cannot be held back for the very window that is closing.
   */
  function attachStartupCloseBehavior(window: ShellWindow): void {
    const detach = window.on('closed', () => {
      if (needs.isQuitting()) return
      const others = shell.windows().filter((other) => other !== window && other.visible).length
      log(`STARTUP-CLOSE: close event fired — isQuitting=false, otherVisibleWindows=${others}`)
      if (others > 0) return
      log('STARTUP-CLOSE: last visible window — quitting')
      shell.quit()
    })
    detachers.set(window, detach)
  }

  /** The start-up window is about to become a project's window, which closes like any other. */
  function detachStartupCloseBehavior(window: ShellWindow): void {
    detachers.get(window)?.()
    if (detachers.delete(window)) log('STARTUP: detached close handler after reregister')
  }

  /** For a start that fails when there is no window to show the failure in. */
  function showSplashError(message: string): void {
    const logo = readFileSync(needs.splash.logoPath).toString('base64')
    const html = needs.splash.html.replace('__LOGO_DATA_URI__', `data:image/png;base64,${logo}`)
    const window = shell.createWindow({
      width: 384,
      height: 384,
      resizable: false,
      backgroundColor: '#0a0a0f',
      icon: needs.icon,
      content: { kind: 'html', html },
    })
    window.on('closed', () => shell.quit())
    window.on('loaded', () => window.evaluate(`showStartupError(${JSON.stringify(message)})`))
  }

  return {
    createSecondaryWindow,
    createLaunchWindow,
    showStartupWindow,
    attachStartupCloseBehavior,
    detachStartupCloseBehavior,
    showSplashError,
  }
}

/** In the page's markup from the start, so that the boot steps are painted before any script has run. */
function skeletonAttributes(scheme: string): Record<string, string> {
  const explicit = scheme === 'light' || scheme === 'dark'
  return { class: 'ivra-boot-skeleton', ...(explicit && { 'data-mantine-color-scheme': scheme }) }
}
