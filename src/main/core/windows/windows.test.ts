import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import type { ShellWindow } from '@main/desktop/shell'
import Database from 'better-sqlite3'
import { describe, expect, it } from 'vitest'
import { temporaryFolder } from '../../../../test/builders/temporary-folder'
import { loadPersistedColorScheme } from '../settings/persisted-color-scheme'
import { resolveBackgroundColor } from './color-scheme'
import { placeOnScreen, startupWindowSize } from './geometry'
import { WindowManager } from './window-manager'

/** As much of a window as the registry uses. */
function fakeWindow() {
  const listeners = new Set<() => void>()
  return {
    destroyed: false,
    focused: 0,
    focus() {
      this.focused++
    },
    on(_notice: string, listener: () => void) {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
    destroy() {
      this.destroyed = true
      for (const listener of listeners) listener()
    },
  }
}

describe('the window registry', () => {
  function createManager() {
    const made: ReturnType<typeof fakeWindow>[] = []
    const manager = new WindowManager(() => {
      made.push(fakeWindow())
      return made.at(-1) as unknown as ShellWindow
    })
    return { manager, made }
  }

  it('focuses the window of an open route, and opens another for another query', () => {
    const { manager, made } = createManager()
    manager.open('/settings')
    manager.open('/settings')
    manager.open('/settings?tab=accounts')
    expect(made.map(({ focused }) => focused)).toEqual([1, 0])

    made[0]?.destroy()
    expect(manager.isOpen('/settings')).toBe(false)
    expect(manager.isOpen('/settings?tab=accounts')).toBe(true)
  })

  it('moves a window to another route, where its closing counts from then on', () => {
    const { manager, made } = createManager()
    manager.reregister('/startup', '/repository/1')
    expect(manager.openCount('/repository/')).toBe(0)

    manager.open('/startup')
    manager.reregister('/startup', '/repository/1')
    manager.open('/startup')
    made[0]?.destroy()
    expect([manager.isOpen('/startup'), manager.openCount('/repository/')]).toEqual([true, 0])
  })
})

it.each([
  [1280, 800, { width: 1200, height: 720 }],
  [1920, 1080, { width: 1440, height: 890 }],
])('the start-up window leaves a margin on a screen of %i × %i', (width, height, size) => {
  expect(startupWindowSize([{ x: 0, y: 0, width, height }])).toEqual(size)
})

it.each([
  { what: 'spans two displays', from: [900, 0, 200, 400], to: [900, 0, 200, 400] },
  { what: 'comes from a larger display', from: [950, 700, 900, 900], to: [100, 0, 900, 800] },
  { what: 'lies mostly on the second display', from: [900, -50, 500, 300], to: [1000, 0, 500, 300] },
  { what: 'no display shows any more', from: [1500, 0, 800, 600], to: undefined },
])('places a window that $what', ({ from: [x = 0, y = 0, width = 0, height = 0], to }) => {
  const displays = [
    { x: 0, y: 0, width: 1000, height: 800 },
    { x: 1000, y: 0, width: 500, height: 500 },
  ]
  const place = placeOnScreen({ x, y, width, height }, displays)
  expect(place && [place.x, place.y, place.width, place.height]).toEqual(to)
})

it.each([
  ['light', true, '#f7f8fa'],
  ['dark', false, '#191a1c'],
  ['auto', true, '#191a1c'],
  ['auto', false, '#f7f8fa'],
])('scheme %s on a system that is dark: %s gives %s', (scheme, dark, color) => {
  expect(resolveBackgroundColor(scheme, dark)).toBe(color)
})

it('reads the stored colour scheme and leaves nothing beside the database', () => {
  const dataDir = temporaryFolder()
  expect(loadPersistedColorScheme(dataDir)).toBeNull()

  const database = new Database(join(dataDir, 'havrindel.db'))
  database.pragma('journal_mode = WAL')
  expect(loadPersistedColorScheme(dataDir)).toBeNull()
  database.exec("CREATE TABLE settings (color_scheme TEXT); INSERT INTO settings VALUES ('light')")
  database.close()

  expect(loadPersistedColorScheme(dataDir)).toBe('light')
  expect(readdirSync(dataDir)).toEqual(['havrindel.db'])
})
