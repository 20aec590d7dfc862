import { create } from '@bufbuild/protobuf'
import { SettingsSchema } from '@shared/schema/havrindel/v1/settings_pb'
import { expect, it } from 'vitest'
import { normalizeGlobalSettings, normalizeSettings } from './global-settings'

it('fills in what a settings message leaves out', () => {
  const message = create(SettingsSchema, {
    colorScheme: 'dark',
    nextTabBindings: ['Ctrl+Tab'],
    codex: { sandboxMode: 'read-only' },
  })
  const settings = normalizeSettings(message)
  expect(settings).toMatchObject({
    colorScheme: 'dark',
    nextTabBindings: ['Ctrl+Tab'],
    anthropicEngine: 'sdk',
    tasksViewMode: 'board',
    gitFetchIntervalSeconds: 180,
    agentLaunchPrimary: 'pair',
    subscriptionSavingsMultiplier: 1,
    usageDatePreset: '7d',
    favoriteModels: '[]',
    bridgeHttpPort: 19275,
    otlpPushIntervalSeconds: 15,
    codex: {
      approvalPolicy: 'never',
      sandboxMode: 'read-only',
      reasoningEffort: 'medium',
      webSearchMode: 'cached',
      networkAccessEnabled: false,
    },
  })
  expect(normalizeGlobalSettings(message)).toEqual({ ...settings, tasksViewMode: 'list' })
})
