import type { Message } from '@bufbuild/protobuf'
import type { CodexSettings, Settings } from '@shared/schema/havrindel/v1/settings_pb'

type Fields<M extends Message> = Omit<M, keyof Message>

/** The application's settings as pages hold them: a plain record in which nothing is missing. */
export interface GlobalSettings extends Omit<Fields<Settings>, 'codex' | 'sandboxHealthProbeIntervalMs'> {
  codex: Fields<CodexSettings>
}

/** As the project window shows them. */
export const normalizeSettings = (settings: Settings) => normalize(settings, 'board')

/** As the settings window shows them. */
export const normalizeGlobalSettings = (settings: Settings) => normalize(settings, 'list')

function normalize(settings: Settings, tasksViewMode: string): GlobalSettings {
  const { $typeName, $unknown, sandboxHealthProbeIntervalMs, codex, ...fields } = settings
  return {
    ...fields,
    nextTabBindings: [...settings.nextTabBindings],
    prevTabBindings: [...settings.prevTabBindings],
    anthropicEngine: settings.anthropicEngine || 'sdk',
    tasksViewMode: settings.tasksViewMode || tasksViewMode,
    gitFetchIntervalSeconds: settings.gitFetchIntervalSeconds || 180,
    agentLaunchPrimary: settings.agentLaunchPrimary || 'pair',
    subscriptionSavingsMultiplier: settings.subscriptionSavingsMultiplier || 1,
    usageDatePreset: settings.usageDatePreset || '7d',
    favoriteModels: settings.favoriteModels || '[]',
    bridgeHttpPort: settings.bridgeHttpPort || 19275,
    otlpPushIntervalSeconds: settings.otlpPushIntervalSeconds || 15,
    codex: {
      approvalPolicy: codex?.approvalPolicy || 'never',
      sandboxMode: codex?.sandboxMode || 'workspace-write',
      reasoningEffort: codex?.reasoningEffort || 'medium',
      webSearchMode: codex?.webSearchMode || 'cached',
      networkAccessEnabled: codex?.networkAccessEnabled ?? false,
    },
  }
}
