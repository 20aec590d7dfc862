/*
 * Checks that `applySettings` calls its consumers in a fixed order and with converted values, by
 * letting each fake add its name and arguments to one list.
 */
import { create } from '@bufbuild/protobuf'
import { SettingsSchema } from '@shared/schema/havrindel/v1/settings_pb'
import { expect, it } from 'vitest'
import { applySettings } from './apply-settings'

it('hands each part its settings, in order', () => {
  const done: unknown[][] = []
  const note =
    (name: string) =>
    (...args: unknown[]) =>
      void done.push([name, ...args])
  // Fields left out here are empty or unset, which brings out the fallbacks below: 15 seconds,
  // `[]` and an undefined multiplier.
  const settings = create(SettingsSchema, {
    nextTabBindings: ['Ctrl+Tab'],
    prevTabBindings: ['Ctrl+Shift+Tab'],
    logMaxFileSizeMb: 2,
    logMaxFiles: 3,
    colorScheme: 'light',
    gitFetchIntervalSeconds: 60,
    otlpEndpoint: 'https://metrics.test',
    otlpUsername: 'ann',
  })

  applySettings(settings, {
    updateShortcutBindings: note('shortcuts'),
    // Fails after noting its call. The rejection is only logged, and the parts after the menu get
    // their settings all the same.
    rebuildMenu: async () => {
      done.push(['menu'])
      throw new Error('No menu today.')
    },
    configureLogFiles: note('logs'),
    applyColorScheme: note('colours'),
    updateGitFetchInterval: note('fetch'),
    updateMetrics: note('metrics'),
    pushSettings: note('push'),
  })

  // The log limit of 2 becomes 2 × 1024 × 1024 = 2,097,152 bytes.
  expect(done).toEqual([
    ['shortcuts', { nextTab: ['Ctrl+Tab'], prevTab: ['Ctrl+Shift+Tab'], closeTab: ['CmdOrCtrl+W'] }],
    ['menu'],
    ['logs', { maxFileSizeBytes: 2_097_152, maxFiles: 3 }],
    ['colours', 'light'],
    ['fetch', 60],
    [
      'metrics',
      {
        endpoint: 'https://metrics.test',
        username: 'ann',
        pushIntervalSeconds: 15,
        modelRegistry: '[]',
        savingsMultiplier: undefined,
      },
    ],
    ['push', settings],
  ])
})
