import { logger } from '@main/core/logging/logger'
import { outsideFetch } from '@main/core/network/outside-fetch'
import type { DesktopShell, PlatformUpdater } from '@main/desktop/shell'
import { errorMessageOf } from '@shared/error-message'
import type { UpdateState } from '@shared/updates'

interface AutoUpdaterNeeds {
  shell: Pick<DesktopShell, 'isPackaged' | 'updater' | 'showMessage'>
  /** The release feed; empty in a build that has none. */
  updateBaseUrl: string
  build: { platform: string; arch: string; version: string }
  /** While set, neither the quit nor a closing window asks for confirmation. */
  setQuitting(quitting: boolean): void
  onStateChange(state: UpdateState): void
}

const FIRST_CHECK_DELAY_MS = 5000
const UPDATE_CHECK_INTERVAL_MS = 600_000
const FEED_TIMEOUT_MS = 30_000

/** Checks the release feed through the shell's updater, and offers a restart once an update is downloaded. */
export function createAutoUpdater(needs: AutoUpdaterNeeds) {
  const { shell, build, updateBaseUrl } = needs
  const feedUrl = `${updateBaseUrl}/${build.platform === 'darwin' ? 'darwin' : 'win32'}/${build.arch}/latest.json`
  /** Set once the feed is configured. */
  let updater: PlatformUpdater | undefined
  let state: UpdateState = { downloaded: false }
  let isManualCheckPending = false
  let isInstalling = false
  const timers: NodeJS.Timeout[] = []

  const tell = (title: string, message: string) => void shell.showMessage({ title, message, buttons: ['OK'] })

  /** Only a check that the user asked for reports its outcome. */
  function answerManualCheck(title: string, message: string): void {
    if (isManualCheckPending) tell(title, message)
    isManualCheckPending = false
  }
  const answerUpToDate = () => answerManualCheck('No Updates Available', 'You’re on the latest version of Ivra.')

  function initAutoUpdater() {
    if (!shell.isPackaged) return logger.info('updater', 'init', 'Skipping — app is not packaged')
    if (!updateBaseUrl || !shell.updater) return logger.info('updater', 'init', 'Skipping — no update URL configured')
    try {
      shell.updater.setFeed({ url: feedUrl, ...(build.platform === 'darwin' && { serverType: 'json' }) })
    } catch (error) {
      return logger.error('updater', 'init', `Failed to set feed URL: ${errorMessageOf(error)}`, error)
    }
    updater = shell.updater
    listenTo(updater)
    timers.push(
      setTimeout(() => void runUpdateCheck('Initial check'), FIRST_CHECK_DELAY_MS).unref(),
      setInterval(() => void runUpdateCheck('Periodic check'), UPDATE_CHECK_INTERVAL_MS).unref(),
    )
    logger.info('updater', 'init', `Initialized — feed URL: ${feedUrl}`, { resolvedUrl: feedUrl })
  }

  function listenTo(source: PlatformUpdater): void {
    source.on('error', fail)
    source.on('checking', () => logger.info('updater', 'checkingForUpdate', 'Checking for update...'))
    source.on('available', () => {
      logger.info('updater', 'updateAvailable', 'Update available — downloading...')
      isManualCheckPending = false
    })
    source.on('not-available', () => {
      logger.info('updater', 'updateNotAvailable', 'No update available')
      answerUpToDate()
    })
    source.on('downloaded', (releaseName) => {
      logger.info('updater', 'updateDownloaded', `Update downloaded: ${releaseName ?? ''}`)
      state = { downloaded: true, releaseName }
      needs.onStateChange(state)
      void showRestartDialog()
    })
  }

  function fail(error: unknown): void {
    logger.error('updater', 'error', `Update error: ${errorMessageOf(error)}`, error)
    // The install did not start. Left set, the flag would let every later quit end agents without a question.
    if (isInstalling) needs.setQuitting(false)
    isInstalling = false
    answerManualCheck('Update Check Failed', 'Could not check for updates. Please try again later.')
  }

  async function runUpdateCheck(label: string): Promise<void> {
    try {
      if (build.platform !== 'win32' || (await remoteMsixVersionDiffers(feedUrl, build.version))) updater?.check()
      else {
        logger.info('updater', 'checkForUpdates', 'Skipping — MSIX version matches remote')
        answerUpToDate()
      }
    } catch (error) {
      isManualCheckPending = false
      logger.error('updater', 'checkForUpdates', `${label} failed: ${errorMessageOf(error)}`, error)
    }
  }

  async function checkForUpdates(): Promise<void> {
    if (!updater && shell.isPackaged) {
      logger.info('updater', 'checkForUpdates', 'Auto-updates not available without an update URL')
      return tell(
        'Updates Not Available',
        'This copy of Ivra does not update itself. To update it, run "git pull" in its folder, then "npm start".',
      )
    }
    if (!updater) {
      logger.info('updater', 'checkForUpdates', 'Auto-updates not available in development builds')
      return tell('Updates Not Available', 'Auto-updates are not available in development builds.')
    }
    if (state.downloaded) {
      logger.info('updater', 'checkForUpdates', 'Update already downloaded — showing restart dialog')
      return showRestartDialog()
    }
    isManualCheckPending = true
    logger.info('updater', 'checkForUpdates', 'Manual update check triggered')
    await runUpdateCheck('Manual check')
  }

  async function showRestartDialog(): Promise<void> {
    if (!state.downloaded) return
    const message = `A new version${state.releaseName ? ` (${state.releaseName})` : ''} is ready. Restart now?`
    const chosen = await shell.showMessage({ title: 'Update Ready', message, buttons: ['Restart', 'Later'], cancel: 1 })
    if (chosen !== 0) return
    isInstalling = true
    needs.setQuitting(true)
    try {
      updater?.quitAndInstall()
    } catch (error) {
      fail(error)
    }
  }

  return {
    initAutoUpdater,
    checkForUpdates,
    showRestartDialog,
    getUpdateState: () => state,
    dispose() {
      for (const timer of timers) clearTimeout(timer)
    },
  }
}

/** True when in doubt: a feed that cannot be read must not keep the platform updater from checking. */
async function remoteMsixVersionDiffers(feedUrl: string, version: string): Promise<boolean> {
  try {
    const response = await outsideFetch(feedUrl, { signal: AbortSignal.timeout(FEED_TIMEOUT_MS) })
    return !response.ok || ((await response.json()) as { version?: string }).version !== version
  } catch {
    return true
  }
}
