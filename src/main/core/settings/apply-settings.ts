import type { Settings } from '@shared/schema/havrindel/v1/settings_pb'
import type { LogFileLimits } from '../logging/file-appender'
import { logger } from '../logging/logger'

/** The consumers of the settings. Each subsystem passes only its own. */
interface SettingsNeeds {
  updateShortcutBindings?(bindings: { nextTab: string[]; prevTab: string[]; closeTab: string[] }): void
  rebuildMenu?(): Promise<void>
  configureLogFiles?(limits: LogFileLimits): void
  /** "auto", "light" or "dark". */
  applyColorScheme?(scheme: string): void
  updateGitFetchInterval?(seconds: number): void
  updateMetrics?(metrics: MetricsSettings): void
  /** To every window that asked for it. */
  pushSettings?(settings: Settings): void
}

export interface MetricsSettings {
  endpoint: string
  username: string
  pushIntervalSeconds: number
  /** JSON text, and an empty list when the user has none, so that earlier prices are forgotten. */
  modelRegistry: string
  /** Undefined leaves it as it is. */
  savingsMultiplier: number | undefined
}

/** Makes new settings take effect in the running program. */
export function applySettings(settings: Settings, needs: SettingsNeeds): void {
  needs.updateShortcutBindings?.({
    nextTab: settings.nextTabBindings,
    prevTab: settings.prevTabBindings,
    closeTab: ['CmdOrCtrl+W'],
  })
  needs.rebuildMenu?.().catch((error) => logger.error('settings', 'menu', 'The menu could not be rebuilt', error))
  needs.configureLogFiles?.({
    maxFileSizeBytes: settings.logMaxFileSizeMb * 1024 * 1024,
    maxFiles: settings.logMaxFiles,
  })
  if (settings.colorScheme) needs.applyColorScheme?.(settings.colorScheme)
  if (settings.gitFetchIntervalSeconds > 0) needs.updateGitFetchInterval?.(settings.gitFetchIntervalSeconds)
  needs.updateMetrics?.({
    endpoint: settings.otlpEndpoint,
    username: settings.otlpUsername,
    pushIntervalSeconds: settings.otlpPushIntervalSeconds || 15,
    modelRegistry: settings.modelRegistry || '[]',
    savingsMultiplier: settings.subscriptionSavingsMultiplier || undefined,
  })
  needs.pushSettings?.(settings)
}
