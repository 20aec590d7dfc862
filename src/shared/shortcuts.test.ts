// @vitest-environment happy-dom
import { createShortcuts } from '@main/core/shortcuts/shortcuts'
import { createConnection } from '@ui/window-bridge/connection'
import { takeShortcuts } from '@ui/window-bridge/keys'
import { createWindowBridge } from '@ui/window-bridge/window-bridge'
import { expect, it, vi } from 'vitest'
import { createTestShell } from '../../test/builders/desktop-shell'
import { createShortcutMatcher, type ShortcutRules, toKeyInput } from './shortcuts'

const macBindings = {
  nextTab: ['Ctrl+Tab', 'CmdOrCtrl+Shift+]'],
  prevTab: ['Shift+Ctrl+Tab', 'CmdOrCtrl+Shift+['],
  closeTab: ['CmdOrCtrl+W'],
}
const rules: ShortcutRules = {
  initialized: true,
  bindings: { ...macBindings, nextTab: ['Ctrl+1', ...macBindings.nextTab] },
  menu: ['CmdOrCtrl+Shift+N'],
}

/** A key as a browser reports it, from a text such as "Ctrl Shift }". */
function keyEvent(keys: string) {
  const held = keys.split(' ')
  const has = (name: string) => held.includes(name)
  return {
    key: held.at(-1) ?? '',
    ctrlKey: has('Ctrl'),
    metaKey: has('Cmd'),
    altKey: has('Alt'),
    shiftKey: has('Shift'),
  }
}

it.each([
  ['linux', 'Ctrl 3', { kind: 'focusTab', index: 3 }],
  ['linux', 'Ctrl 1', { kind: 'focusTab', index: 1 }],
  ['linux', 'Ctrl Shift 3', undefined],
  ['linux', 'Ctrl Cmd 3', undefined],
  ['linux', '3', undefined],
  ['darwin', 'Cmd 0', undefined],
  ['darwin', 'Ctrl 3', undefined],
  ['linux', 'Ctrl n', { kind: 'newAgent' }],
  ['linux', 'Ctrl Shift N', { kind: 'menu', accelerator: 'CmdOrCtrl+Shift+N' }],
  ['linux', 'Ctrl Tab', { kind: 'nextTab' }],
  ['linux', 'Ctrl Shift Tab', { kind: 'prevTab' }],
  ['darwin', 'Cmd Shift }', { kind: 'nextTab' }],
  ['linux', 'Ctrl Shift {', { kind: 'prevTab' }],
  ['linux', 'Ctrl W', { kind: 'closeTab' }],
  ['darwin', 'Ctrl w', undefined],
  ['linux', 'Ctrl Alt w', undefined],
])('on %s, %s means %j', (platform, keys, action) => {
  expect(createShortcutMatcher(rules, platform)(toKeyInput({ type: 'keydown', ...keyEvent(keys) }))).toEqual(action)
})

it('finds the digits of a French keyboard, which need Shift to be typed', () => {
  const input = toKeyInput({ type: 'keydown', ...keyEvent('Ctrl &'), code: 'Digit1' })
  expect(createShortcutMatcher(rules, 'linux')(input)).toEqual({ kind: 'focusTab', index: 1 })
})

it('takes the application’s keys from the page at once, and does in each window what they mean there', async () => {
  const { shell, endpoint, told, windows, fromPage, connectPage } = createTestShell()
  const openWindow = (route: string) =>
    shell.createWindow({
      width: 800,
      height: 600,
      backgroundColor: '',
      content: { kind: 'app', route, start: { colorScheme: '', bootSkeleton: false, platform: '', defaultShell: '' } },
    })
  const project = openWindow('/repository/1')
  const settings = openWindow('/settings')
  const openConsole = vi.fn()
  const disabled = vi.fn()
  const shortcuts = createShortcuts(endpoint)

  /** Presses a key in the window's page and tells whether the page and the browser still get it. */
  const pageOf = (window: { id: number }) => {
    const body = document.createElement('section') as unknown as Window & HTMLElement
    const connection = createConnection(({ opened, received }) => {
      connectPage(window, received)
      opened((frame) => fromPage(window, frame))
    })
    const start = { colorScheme: '', bootSkeleton: true, platform: 'linux', defaultShell: '', systemFrame: true }
    takeShortcuts(createWindowBridge({ start, connection, askNow: () => null, page: document }), body)
    return (keys: string, isInShell = false) => {
      body.toggleAttribute('data-shell', isInShell)
      const seen = vi.fn()
      body.addEventListener('keydown', seen, { once: true })
      const event = new KeyboardEvent('keydown', { ...keyEvent(keys), cancelable: true })
      const isLeft = body.dispatchEvent(event)
      body.removeEventListener('keydown', seen)
      return { page: seen.mock.calls.length === 1, browser: isLeft }
    }
  }
  const [pressInProject, pressInSettings] = [pageOf(project), pageOf(settings)]
  const untouched = { page: true, browser: true }
  const taken = { page: false, browser: false }

  shortcuts.updateBindings(macBindings)
  expect(['Ctrl w', 'Ctrl 1', 'F5', 'Ctrl r', 'r'].map((keys) => pressInProject(keys))).toEqual([
    untouched,
    untouched,
    { page: true, browser: false },
    { page: true, browser: false },
    untouched,
  ])

  shortcuts.setInitialized(true)
  shortcuts.setMenu([
    {
      label: 'View',
      submenu: [
        { accelerator: 'CmdOrCtrl+Shift+J', click: openConsole },
        { accelerator: 'CmdOrCtrl+Shift+O', click: disabled, enabled: false },
        { accelerator: 'CmdOrCtrl+Shift+X', click: disabled, registerAccelerator: false },
      ],
    },
  ])
  const field = document.body.appendChild(document.createElement('input'))
  field.focus()
  const saved = vi.fn()
  field.addEventListener('blur', saved)
  for (const keys of ['Ctrl 4', 'Ctrl n', 'Ctrl Tab', 'Ctrl Shift Tab', 'Ctrl Shift J', 'Ctrl w']) {
    expect(pressInProject(keys)).toEqual(taken)
    expect(pressInSettings(keys)).toEqual(taken)
  }
  expect(saved).toHaveBeenCalledOnce()
  const leftToShell = { page: true, browser: false }
  expect(['Ctrl w', 'Ctrl n', 'Ctrl Tab'].map((keys) => pressInProject(keys, true))).toEqual([
    leftToShell,
    leftToShell,
    taken,
  ])
  expect(pressInProject('Ctrl Shift O')).toEqual(untouched)
  expect(pressInProject('Ctrl Shift X')).toEqual(untouched)

  expect(told().filter(([, member]) => member !== 'shortcuts.onRules')).toEqual([
    [project.id, 'onTabFocusIndex', 4],
    [project.id, 'onNewAgent'],
    [project.id, 'onTabSwitch', 'next'],
    [settings.id, 'onTabSwitch', 'next'],
    [project.id, 'onTabSwitch', 'prev'],
    [settings.id, 'onTabSwitch', 'prev'],
    [project.id, 'onTabClose'],
    [project.id, 'onTabSwitch', 'next'],
  ])
  expect(windows.map(({ destroyed }) => destroyed)).toEqual([false, true])
  expect(openConsole).toHaveBeenCalledTimes(2)
  expect(disabled).not.toHaveBeenCalled()
})
