/*
 * Tests reading and updating the settings through the registered service, down to the row in a
 * test database. `startService` gives each test its own database and registry, and returns `read`
 * and `update`, which send request messages, along with the connection for preparing or inspecting
 * rows directly. The first `read` creates the row, so tests that compare before and after read
 * once beforehand, while those with a row of their own insert it before any read.
 */
import { isDeepStrictEqual } from 'node:util'
import { create, type MessageInitShape } from '@bufbuild/protobuf'
import {
  CodexSettingsSchema,
  GetSettingsRequestSchema,
  type Settings,
  SettingsService,
  UpdateSettingsRequestSchema,
} from '@shared/schema/havrindel/v1/settings_pb'
import { expect, it, vi } from 'vitest'
import { openTestDatabase } from '../../../../test/builders/database'
import { callsOf, ServiceRegistry } from '../calls/service-registry'
import { registerSettingsService } from './settings-service'

type Update = MessageInitShape<typeof UpdateSettingsRequestSchema>

/**
 * The fixed default platform keeps the results independent of the machine that runs the tests.
 */
async function startService({ platform = 'linux' as NodeJS.Platform, onUpdate = (_: Settings) => {} } = {}) {
  const connection = await openTestDatabase()
  const registry = new ServiceRegistry()
  registerSettingsService(registry, { connection, platform, onUpdate })
  const calls = callsOf(registry, SettingsService)
  return {
    connection,
    read: async () => (await calls.getSettings(create(GetSettingsRequestSchema))).settings,
    update: async (changes: Update) =>
      (await calls.updateSettings(create(UpdateSettingsRequestSchema, changes))).settings,
  }
}

it('creates the settings at the first read and keeps them', async () => {
  const { read } = await startService({ platform: 'darwin' })
  const settings = await read()

  // Some of these values must come from the new row and not from the reading rules: an empty
  // `autoDiscardWorktreeChanges` would read as false, so the first read has stored a 1.
  expect(settings).toMatchObject({
    nextTabBindings: ['Ctrl+Tab', 'CmdOrCtrl+Shift+]'],
    prevTabBindings: ['Shift+Ctrl+Tab', 'CmdOrCtrl+Shift+['],
    anthropicEngine: 'sdk',
    autoDiscardWorktreeChanges: true,
    colorScheme: 'auto',
    persistentTabNamingStrategy: 'standard',
    terminalFontFamily: 'System Default',
    preferredModel: '',
    showEdits: true,
    showDone: false,
    favoriteModels: '[]',
    subscriptionSavingsMultiplier: 1,
    codex: { approvalPolicy: 'never', sandboxMode: 'workspace-write', networkAccessEnabled: false },
    bridgeHttpToken: expect.stringMatching(/^[0-9a-f-]{36}$/),
  })
  // The comparison includes the id, the times and the token, so a second row or a newly made token
  // would fail here.
  expect(await read()).toEqual(settings)
})

// Each pair holds an update and the fields that it should leave different or set. An unknown
// choice becomes the first accepted one, which need not be the default: `pink` gives `dark`,
// though a new row has `auto`. Where the right side lacks a field of the left, as with the empty
// bindings or the broken registry, the old value has to stay.
it.each<[Update, object]>([
  [{ gitFetchIntervalSeconds: 5 }, { gitFetchIntervalSeconds: 30 }],
  [{ gitFetchIntervalSeconds: 10_000 }, { gitFetchIntervalSeconds: 600 }],
  [{ bridgeHttpPort: 80 }, { bridgeHttpPort: 1024 }],
  [{ sandboxHealthProbeIntervalMs: 1000 }, { sandboxHealthProbeIntervalMs: 5000 }],
  [{ subscriptionSavingsMultiplier: 0 }, { subscriptionSavingsMultiplier: 0.02 }],
  [{ otlpPushIntervalSeconds: 20 }, { otlpPushIntervalSeconds: 15 }],
  [{ otlpPushIntervalSeconds: 300 }, { otlpPushIntervalSeconds: 300 }],
  [{ colorScheme: 'pink' }, { colorScheme: 'dark' }],
  [{ colorScheme: 'light' }, { colorScheme: 'light' }],
  [{ tasksViewMode: 'tree' }, { tasksViewMode: 'board' }],
  [{ effort: 'extreme' }, { effort: '' }],
  [{ anthropicEngine: 'other' }, { anthropicEngine: 'sdk' }],
  [
    { nextTabBindings: ['Alt+1'], terminalFontSize: 20 },
    { nextTabBindings: ['Alt+1'], terminalFontSize: 20 },
  ],
  [{ nextTabBindings: [], terminalFontSize: 0, logMaxFiles: 0, showDone: true }, { showDone: true }],
  [{ modelRegistry: '[{"id":"a"}]' }, { modelRegistry: '[{"id":"a"}]' }],
  [{ modelRegistry: '[', slackChannel: 'team' }, { slackChannel: 'team' }],
  [
    { codex: { approvalPolicy: 'untrusted', sandboxMode: 'none', networkAccessEnabled: true } },
    {
      codex: create(CodexSettingsSchema, {
        approvalPolicy: 'untrusted',
        sandboxMode: 'workspace-write',
        reasoningEffort: 'medium',
        webSearchMode: 'cached',
        networkAccessEnabled: true,
      }),
    },
  ],
])('an update with %j stores %j and changes nothing else', async (changes, expected) => {
  const { read, update } = await startService()
  const before = await read()
  const after = await update(changes)

  // Any other field that changed would fail against `before`. Only `updatedAt` is taken from the
  // result, since an update may move it. The spread replaces `codex` as a whole, which is why its
  // pair above names all the fields.
  expect(after).toEqual({ ...before, ...expected, updatedAt: after?.updatedAt })
  expect(await read()).toEqual(after)
})

/** Each differs from its default. */
const otherSettings: Omit<Settings, 'id' | 'createdAt' | 'updatedAt' | '$typeName' | '$unknown'> = {
  nextTabBindings: ['Alt+1'],
  prevTabBindings: ['Alt+2'],
  terminalFontFamily: 'Courier',
  terminalFontSize: 20,
  terminalForegroundColor: '#111111',
  terminalForegroundColorLight: '#222222',
  logMaxFileSizeMb: 99,
  logMaxFiles: 98,
  preferredModel: 'preferred',
  autoDiscardWorktreeChanges: false,
  slackChannel: 'team',
  slackHumanName: 'Ada',
  colorScheme: 'light',
  workerModel: 'worker',
  reviewerModel: 'reviewer',
  persistentTabNamingStrategy: 'nerdy',
  streamReasoningInline: true,
  showEdits: false,
  desktopNotifications: false,
  agentAttribution: false,
  tasksViewMode: 'list',
  autoStartHumanReviews: true,
  tasksSortByPriority: true,
  showDone: true,
  humanReviewModel: 'human review',
  showIdleAgents: false,
  worktreeDirectory: '/worktrees',
  gitFetchIntervalSeconds: 60,
  agentLaunchPrimary: 'build',
  buildModel: 'build',
  pairModel: 'pair',
  effort: 'high',
  modelRegistry: '[{"id":"a"}]',
  subscriptionSavingsMultiplier: 0.5,
  usageDatePreset: 'custom',
  usageDateMin: '2026-01-01',
  usageDateMax: '2026-12-31',
  codex: {
    $typeName: 'havrindel.v1.CodexSettings',
    approvalPolicy: 'untrusted',
    sandboxMode: 'read-only',
    reasoningEffort: 'high',
    webSearchMode: 'live',
    networkAccessEnabled: true,
  },
  anthropicEngine: 'cli_chat',
  favoriteModels: '["a"]',
  bridgeHttpPort: 2000,
  bridgeHttpToken: 'token',
  bridgeHttpEnabled: true,
  otlpEndpoint: 'https://metrics.example',
  otlpUsername: 'ada',
  otlpPushIntervalSeconds: 300,
  sandboxHealthProbeIntervalMs: 6000,
}

// The type of `otherSettings` omits only the id, the times and the message's internals, so a new
// setting has to be added there before this compiles.
it('stores every setting and reads it back', async () => {
  const { read, update } = await startService()
  // Taken before the update, because a value equal to its default would read back correctly even
  // if it had never been stored.
  const defaults = new Map<string, unknown>(Object.entries((await read()) ?? {}))
  await update(otherSettings)

  expect(await read()).toMatchObject(otherSettings)
  const unchanged = Object.entries(otherSettings).filter(([name, value]) =>
    isDeepStrictEqual(defaults.get(name), value),
  )
  // Checks the test data itself: an entry listed here equals its default and proves nothing.
  expect(unchanged).toEqual([])
})

it('clears what can be cleared, and gives an emptied token a new value at the next read', async () => {
  const { connection, read, update } = await startService()
  // Fills both columns first, so that the clearing has something to remove.
  await update({ preferredModel: 'x', modelRegistry: '[]' })
  const cleared = await update({ preferredModel: '', modelRegistry: '', bridgeHttpToken: '' })

  // The answer to the update still shows the empty token. Only the read further down replaces it.
  expect(cleared).toMatchObject({ preferredModel: '', modelRegistry: '', bridgeHttpToken: '' })
  // Looks at the columns themselves, because in the message NULL and empty text are both an empty
  // string.
  expect(connection.queryOne('SELECT preferred_model, model_registry FROM settings')).toEqual({
    preferred_model: null,
    model_registry: null,
  })
  expect((await read())?.bridgeHttpToken).toHaveLength(36)
})

it('notifies of an update without fields, and writes nothing', async () => {
  const onUpdate = vi.fn()
  const { connection, read, update } = await startService({ onUpdate })
  // Creates the row, so that the statement below has one to mark.
  await read()
  // A mark that a write of the current time would replace.
  connection.exec("UPDATE settings SET updated_at = 'long ago'")

  const settings = await update({})
  expect(settings?.updatedAt).toBe('long ago')
  // One call in all: the read at the start does not count as an update, while the empty update
  // does.
  expect(onUpdate.mock.calls).toEqual([[settings]])
})

it('reads a row that holds an accepted agreement only', async () => {
  const { connection, read } = await startService()
  // The same two columns that `storeAcceptedLegalHash` fills when there is no row yet.
  connection.exec("INSERT INTO settings (id, legal_agreement_hash) VALUES ('bare', 'hash')")

  // The omitted columns take the defaults of the database, not those of a row made by the first
  // read. NULL would read as `auto`, so `dark` has to come from the column. The token is made up
  // for at this read.
  expect(await read()).toMatchObject({
    id: 'bare',
    colorScheme: 'dark',
    persistentTabNamingStrategy: 'nerdy',
    autoDiscardWorktreeChanges: false,
    nextTabBindings: [],
    bridgeHttpToken: expect.stringMatching(/^.{36}$/),
  })
})

it('reads emptied and damaged columns as their fallbacks', async () => {
  const { connection, read } = await startService()
  // NULL is written out, because an omitted column would get its default instead. The bindings
  // hold JSON that breaks off in the middle of a string.
  connection.exec(`
    INSERT INTO settings (id, color_scheme, tasks_view_mode, git_fetch_interval_seconds, codex_sandbox_mode, worker_model,
      next_tab_bindings)
    VALUES ('s', NULL, '', 0, '', NULL, '["Ctrl')`)

  // NULL, empty text and 0 lead to the fallback of each rule, such as 180 seconds. `sandboxMode`
  // names none of its own and gets its first accepted value.
  expect(await read()).toMatchObject({
    colorScheme: 'auto',
    tasksViewMode: 'list',
    gitFetchIntervalSeconds: 180,
    codex: { sandboxMode: 'workspace-write' },
    workerModel: '',
    nextTabBindings: [],
  })
})
