// @vitest-environment happy-dom
import { create, isFieldSet, type MessageInitShape } from '@bufbuild/protobuf'
import { serializeModelPreference } from '@shared/models'
import { CredentialService } from '@shared/schema/havrindel/v1/credential_pb'
import { IdeConfigurationService } from '@shared/schema/havrindel/v1/ide_configuration_pb'
import { ReadinessService } from '@shared/schema/havrindel/v1/readiness_pb'
import { SettingsSchema, SettingsService, UpdateSettingsRequestSchema } from '@shared/schema/havrindel/v1/settings_pb'
import { act, fireEvent, screen, waitFor, within } from '@testing-library/react'
import { MemoryRouter } from 'react-router'
import { afterEach, expect, it, vi } from 'vitest'
import { mainProcess } from '../../../../test/builders/page-main-process'
import { renderPage } from '../../../../test/builders/render-page'
import { useGlobalSettingsStore } from '../global-settings-store'
import { SettingsPage } from './settings-page'

const OPUS = serializeModelPreference('anthropic', 'claude-opus-5')
const HAIKU = serializeModelPreference('anthropic', 'claude-haiku-4-5-20251001')
const MISTRAL = { id: 'mistral', name: 'Mistral', models: { large: { id: 'large', name: 'Large' } } }

afterEach(() => {
  vi.useRealTimers()
  // Mantine keeps the color scheme there.
  localStorage.clear()
})

/** Opens the window and returns the list into which its saves are recorded. */
async function openSettings(tab: string, stored: MessageInitShape<typeof SettingsSchema> = {}) {
  const settings = create(SettingsSchema, stored)
  const saves: object[] = []
  mainProcess.answerCall(SettingsService.method.getSettings, () => ({ settings }))
  mainProcess.answerCall(SettingsService.method.updateSettings, (request) => {
    const given = UpdateSettingsRequestSchema.fields.filter((field) => isFieldSet(request, field))
    const changes = Object.fromEntries(given.map(({ localName }) => [localName, Reflect.get(request, localName)]))
    saves.push(changes)
    return { settings: Object.assign(settings, changes) }
  })
  mainProcess.answer('opencode.listProviders', () => ({ all: [MISTRAL], connected: ['mistral'] }))
  await useGlobalSettingsStore.getState().loadSettings()
  await act(async () =>
    renderPage(
      <MemoryRouter initialEntries={[`/settings?tab=${tab}`]}>
        <SettingsPage />
      </MemoryRouter>,
    ),
  )
  return saves
}

const click = (role: string, name: string) => act(async () => fireEvent.click(screen.getByRole(role, { name })))
const leave = (label: string) => act(async () => fireEvent.blur(screen.getByLabelText(label)))
const shownIn = (label: string) => screen.getByLabelText<HTMLInputElement>(label, { selector: 'input, textarea' }).value

/** Each text is the field's content after one more key. */
async function type(label: string, ...texts: string[]) {
  for (const value of texts) {
    await act(async () => fireEvent.change(screen.getByLabelText(label), { target: { value } }))
  }
}

it.each([
  { tab: '', selected: 'General', asksAbout: 'general settings' },
  { tab: 'providers', selected: 'General', asksAbout: 'general settings' },
  { tab: 'terminal', selected: 'Terminal', asksAbout: 'terminal settings' },
  { tab: 'unknown', selected: undefined, asksAbout: 'general settings' },
])('opens the query tab $tab on $selected, and asks for help about it', async ({ tab, selected, asksAbout }) => {
  await openSettings(tab)
  expect(screen.queryByRole('tab', { selected: true })?.textContent).toBe(selected)
  await click('button', 'Help')
  expect(mainProcess.sent.at(-1)).toEqual(['openHelp', expect.stringContaining(asksAbout)])
})

it('paints a color scheme at once, saves only the last choice, and takes back one that is never saved', async () => {
  const saves = await openSettings('general', { colorScheme: 'dark' })
  const painted = () => document.documentElement.dataset.mantineColorScheme
  vi.useFakeTimers()
  await click('radio', 'System')
  await click('radio', 'Light')
  expect([painted(), saves]).toEqual(['light', []])
  await act(() => vi.runAllTimersAsync())

  await click('radio', 'Dark')
  await click('tab', 'Terminal')
  await act(() => vi.runAllTimersAsync())
  expect([painted(), saves]).toEqual(['light', [{ colorScheme: 'light' }]])
})

it('saves the font size although the page is left right after the move', async () => {
  const saves = await openSettings('terminal', { terminalFontSize: 13 })
  fireEvent.keyDown(screen.getByRole('slider'), { key: 'ArrowRight' })
  await click('tab', 'General')
  await waitFor(() => expect(saves).toEqual([{ terminalFontSize: 14 }]))
})

it.each([
  { typed: ['8', '80', '808', '8080'], saved: [8080], shown: '8080', isRefused: false },
  { typed: ['8', '80'], saved: [], shown: '19275', isRefused: true },
  { typed: [''], saved: [], shown: '19275', isRefused: true },
  { typed: ['999', '9999', '99999'], saved: [9999, 19275], shown: '19275', isRefused: true },
])('leaves the port at $shown after typing $typed', async ({ typed, saved, shown, isRefused }) => {
  const saves = await openSettings('advanced')
  await type('Port', ...typed)
  expect(shownIn('Port')).toBe(typed.at(-1))
  await leave('Port')
  expect(saves).toEqual(saved.map((bridgeHttpPort) => ({ bridgeHttpPort })))
  expect(shownIn('Port')).toBe(shown)
  expect(screen.queryByText(/^Enter a number from 1024 to 65535/) !== null).toBe(isRefused)
})

it("edits only the current scheme's terminal color, and refuses what is no color", async () => {
  const saves = await openSettings('terminal')
  const label = 'Foreground Color (Light)'
  await type(label, '#12', '#123456')
  await leave(label)
  await type(label, 'teal')
  await leave(label)
  expect([shownIn(label), saves]).toEqual(['#123456', [{ terminalForegroundColorLight: '#123456' }]])
  expect(screen.getByRole('alert').textContent).toMatch(/^Enter a hexadecimal color/)
})

it('saves the worktree directory when its field is left, and warns of spaces', async () => {
  const saves = await openSettings('advanced')
  await type('Worktree Directory', '~/my', '~/my trees ')
  expect(screen.getByRole('alert').textContent).toMatch(/^This path contains spaces/)
  await leave('Worktree Directory')
  expect(saves).toEqual([{ worktreeDirectory: '~/my trees' }])
})

it("shows the main process's refusal of a worktree directory below its field", async () => {
  await openSettings('advanced')
  mainProcess.answerCall(SettingsService.method.updateSettings, () => Promise.reject(new Error('Not a directory')))
  await type('Worktree Directory', '/etc/passwd')
  await leave('Worktree Directory')
  expect([shownIn('Worktree Directory'), screen.getByRole('alert').textContent]).toEqual([
    '/etc/passwd',
    'Not a directory',
  ])
  await type('Worktree Directory', '/etc')
  expect(screen.queryByRole('alert')).toBeNull()
})

it('saves a metrics endpoint only when it is a URL or empty', async () => {
  mainProcess.answerCall(CredentialService.method.getCredentials, () => ({ encryptionAvailable: true }))
  const saves = await openSettings('integrations&section=otlp')
  for (const text of [' http://localhost:4318 ', '', 'http://ann:secret@localhost', 'http://', 'localhost:4318']) {
    await type('Endpoint URL', text)
    await leave('Endpoint URL')
  }
  expect(saves).toEqual([{ otlpEndpoint: 'http://localhost:4318' }, { otlpEndpoint: '' }])
  expect(screen.getByRole('alert').textContent).toMatch(/^Enter a URL/)
})

it('saves text that is still being typed when the window closes', async () => {
  const saves = await openSettings('advanced')
  await type('Worktree Directory', '~/trees')
  await act(async () => void window.dispatchEvent(new Event('beforeunload')))
  expect(saves).toEqual([{ worktreeDirectory: '~/trees' }])
})

it('saves only valid model overrides, and restores the defaults despite an error', async () => {
  const saves = await openSettings('advanced', { modelRegistry: '[{"id":"old"}]' })
  const label = 'User Overrides'
  await leave(label)
  for (const text of [' [] ', ' [{"id":"new"}]\n', '{']) {
    await type(label, text)
    await leave(label)
  }
  await click('tab', 'Terminal')
  await click('tab', 'Advanced')
  expect([shownIn(label), screen.getByRole('alert').textContent]).toEqual(['{', 'Invalid JSON'])
  await click('button', 'Restore Defaults')
  expect([shownIn(label), screen.queryByRole('alert')]).toEqual(['', null])
  expect(saves).toEqual(['', '[{"id":"new"}]', ''].map((modelRegistry) => ({ modelRegistry })))
})

it('stores a favorite as the plain model choice, and a cleared choice as empty', async () => {
  const saves = await openSettings('agents', { favoriteModels: JSON.stringify([OPUS]), pairModel: HAIKU })
  await screen.findByText('1 model')
  await click('combobox', 'AI Reviewers')
  const [favorite] = screen.getAllByRole('option', { name: 'Claude Opus 5' })
  await act(async () => favorite?.click())
  await act(async () => screen.getByLabelText('Clear Pair').click())
  expect(saves).toEqual([{ reviewerModel: OPUS }, { pairModel: '' }])
  expect([shownIn('AI Reviewers'), shownIn('Pair')]).toEqual(['Claude Opus 5', 'Use default model'])
})

it.each([
  { provider: 'mistral', model: 'large', shown: 'Large' },
  { provider: 'anthropic', model: 'own', shown: 'own' },
  { provider: 'gone', model: 'large', shown: 'large (unavailable)' },
])('shows the default model $provider/$model as $shown, and keeps it', async ({ provider, model, shown }) => {
  const saves = await openSettings('agents', {
    preferredModel: serializeModelPreference(provider, model),
    modelRegistry: '[{"id":"own","provider":"anthropic"}]',
  })
  await screen.findByText('1 model')
  await waitFor(() => expect(shownIn('Default Model')).toBe(shown))
  expect(saves).toEqual([])
})

it('keeps every star that is pressed before the previous one is saved', async () => {
  const saves = await openSettings('models')
  const star = (name: string) => fireEvent.click(within(screen.getByRole('group', { name })).getByRole('button'))
  for (const name of ['Claude Opus 5', 'Claude Haiku 4.5', 'Claude Opus 5']) star(name)
  const lists = [[OPUS], [OPUS, HAIKU], [HAIKU]]
  await waitFor(() => expect(saves).toEqual(lists.map((list) => ({ favoriteModels: JSON.stringify(list) }))))
})

it.each([
  { installed: true, shown: 'ClaudeConnected12+ models' },
  { installed: false, shown: 'ClaudeNot installed12+ models' },
])('shows whether Claude Code can be used: $shown', async ({ installed, shown }) => {
  mainProcess.answerCall(ReadinessService.method.checkReadiness, () => ({ result: { claudeCode: { installed } } }))
  await openSettings('agents')
  await waitFor(() => expect(screen.getByText('Claude').parentElement?.textContent).toBe(shown))
})

it('refuses an editor command that does not say where the path goes', async () => {
  const added: string[] = []
  mainProcess.answerCall(IdeConfigurationService.method.listIdeConfigurations, () => ({}))
  mainProcess.answerCall(IdeConfigurationService.method.createIdeConfiguration, ({ command }) => {
    added.push(command)
    return {}
  })
  await openSettings('ides')
  await click('button', 'Add IDE')
  await type('Name', 'Own')
  for (const command of ['own', 'own {path}']) {
    await type('Command', command)
    await click('button', 'Save')
    expect(screen.queryByText('Add {path} to the command') !== null).toBe(command === 'own')
  }
  expect(added).toEqual(['own {path}'])
})
