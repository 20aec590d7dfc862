import { create } from '@bufbuild/protobuf'
import { registerService, ServiceRegistry } from '@main/core/calls/service-registry'
import type { DatabaseConnection } from '@main/core/database/connection'
import type { ShellWindow } from '@main/desktop/shell'
import {
  GetFocusedWindowRouteResponseSchema,
  GetOpenWindowsResponseSchema,
  RepositoryWindowService,
  RuntimeTarget,
  SetFocusedWindowRouteResponseSchema,
  UpdateWindowStateResponseSchema,
} from '@shared/schema/havrindel/v1/repository_window_pb'
import { beforeEach, expect, it, vi } from 'vitest'
import { openTestDatabase } from '../../../../test/builders/database'
import { createTestShell } from '../../../../test/builders/desktop-shell'
import { createRepository } from '../../../../test/builders/repository'
import { withoutSandboxes } from '../../../../test/builders/tab-processes'
import type { ProjectResources } from './project-resources'
import { createProjectWindows } from './project-windows'

let connection: DatabaseConnection
beforeEach(async () => {
  connection = await openTestDatabase()
  for (const id of ['a', 'b', 'c']) {
    connection.run('INSERT INTO repositories (id, name, directory_path) VALUES (?, ?, ?)', id, id, `/nowhere/${id}`)
  }
})

/** As much of the projects' service as their windows call. */
function registerWindowRecords(registry: ServiceRegistry): void {
  registerService(registry, RepositoryWindowService, {
    async updateWindowState({ id, isOpen, width, height, x, y }) {
      const columns = 'is_open = ?, window_width = ?, window_height = ?, window_x = ?, window_y = ?'
      connection.run(`UPDATE repositories SET ${columns} WHERE id = ?`, Number(isOpen), width, height, x, y, id)
      return create(UpdateWindowStateResponseSchema)
    },
    async getOpenWindows() {
      const columns = 'id, window_width AS windowWidth, window_height AS windowHeight, window_x AS windowX'
      const repositories = connection.queryAll<{ id: string }>(
        `SELECT ${columns}, window_y AS windowY FROM repositories WHERE is_open = 1 ORDER BY id`,
      )
      return create(GetOpenWindowsResponseSchema, { repositories })
    },
    async setFocusedWindowRoute({ route }) {
      connection.run("INSERT OR REPLACE INTO app_state VALUES ('focused_window_route', ?)", route)
      return create(SetFocusedWindowRouteResponseSchema)
    },
    async getFocusedWindowRoute() {
      const sql = "SELECT value AS route FROM app_state WHERE key = 'focused_window_route'"
      return create(GetFocusedWindowRouteResponseSchema, connection.queryOne<{ route: string }>(sql))
    },
  })
}

function start(given: Partial<ProjectResources> = {}) {
  const ignore = () => {}
  const worktrees = {
    setWindowRepoPath: ignore,
    deleteWindowRepoPath: ignore,
    getOrCreateWatcher: ignore,
    releaseWatcher: ignore,
  }
  const resources = { processes: { endOfProject: async () => {} }, worktrees, sandboxes: withoutSandboxes, ...given }
  const test = createTestShell()
  const { shell, endpoint, windowManager } = test
  const registry = new ServiceRegistry()
  registerWindowRecords(registry)
  const state = { quitting: false }
  const closingConfirmed = new Set<number>()
  const closeConfirmed = async (window: ShellWindow) => {
    closingConfirmed.add(window.id)
    window.close()
  }
  const rebuildMenu = vi.fn(async () => {})
  const webContentsToWindowId = new Map<number, string>()
  const projectWindows = createProjectWindows({
    ...{ shell, endpoint, registry, connection, windowManager, webContentsToWindowId, rebuildMenu, resources },
    lifecycle: { closingConfirmed, closeConfirmed },
    log() {},
    isQuitting: () => state.quitting,
  })
  return { ...test, state, closeConfirmed, rebuildMenu, webContentsToWindowId, projectWindows }
}

const placeOf = (id: string) =>
  connection.queryOne('SELECT is_open AS open, window_x AS x, window_width AS width FROM repositories WHERE id = ?', id)
const openProjects = () =>
  connection.queryAll<{ id: string }>('SELECT id FROM repositories WHERE is_open = 1').map(({ id }) => id)
const turn = () => new Promise((resolve) => setTimeout(resolve, 5))

it('opens one window for a project, on a display, and records where it is', async () => {
  const { projectWindows, windows, rebuildMenu, webContentsToWindowId } = start()
  const window = projectWindows.open('a', { x: 100, y: 50, width: 900, height: 700 })
  expect(projectWindows.open('a')).toBe(window)
  projectWindows.open('b', { x: 5000, y: 50, width: 900, height: 700 })
  await turn()
  expect(windows.map(({ bounds }) => [bounds.x, bounds.width])).toEqual([
    [100, 900],
    [0, 900],
  ])
  expect(placeOf('a')).toEqual({ open: 1, x: 100, width: 900 })
  expect(rebuildMenu).toHaveBeenCalledTimes(2)
  expect([...webContentsToWindowId.values()]).toEqual(['a', 'b'])

  Object.assign(window.bounds, { x: 300 })
  windows[0]?.emit('move')
  await vi.waitFor(() => expect(placeOf('a')).toEqual({ open: 1, x: 300, width: 900 }))
})

it('asks before each close by the user, and not when the application quits', async () => {
  const { projectWindows, told, closeConfirmed, state, webContentsToWindowId } = start()
  for (const _ of ['first time', 'second time']) {
    const window = projectWindows.open('a')
    window.close()
    expect(window.destroyed).toBe(false)
    expect(told('onCloseWindowConfirm').at(-1)).toEqual([window.id, 'onCloseWindowConfirm'])
    await closeConfirmed(window)
    expect(window.destroyed).toBe(true)
    await turn()
    expect(openProjects()).toEqual([])
  }

  const windows = ['a', 'b'].map((id) => projectWindows.open(id))
  state.quitting = true
  for (const window of windows) window.close()
  await turn()
  expect(windows.map(({ destroyed }) => destroyed)).toEqual([true, true])
  expect(openProjects()).toEqual(['a', 'b'])
  expect(webContentsToWindowId.size).toBe(0)
})

it('closes a window whose page has crashed, and brings all back when the browser itself has', async () => {
  const { projectWindows, windows, told } = start()
  const [asked, unasked] = ['a', 'b', 'c'].map((id) => projectWindows.open(id))
  for (const window of windows) window.crashed = true
  asked?.close()
  expect(asked?.destroyed).toBe(true)
  unasked?.destroy()
  await vi.waitFor(() => expect(openProjects()).toEqual(['c']))

  projectWindows.open('a')
  for (const window of windows) window.destroy()
  await turn()
  expect(openProjects()).toEqual(['a', 'c'])
  expect(told('onCloseWindowConfirm')).toEqual([])
})

it('reopens what was open, in its place, and gives the focus back', async () => {
  const before = start()
  const used = before.projectWindows.open('a', { x: 10, y: 10, width: 800, height: 600 })
  before.projectWindows.open('b', { x: 20, y: 20, width: 700, height: 600 })
  before.projectWindows.open('c')
  await turn()
  used.focus()
  used.bounds.x = 15
  before.projectWindows.saveOpenWindows()

  const { projectWindows, windowManager, shell, windows } = start()
  projectWindows.attach(windowManager.open('/repository/c'), 'c')
  await projectWindows.restore('c')
  expect(windows.slice(1).map(({ url, bounds }) => [url.split('/').at(-1), bounds.x, bounds.width])).toEqual([
    ['a', 15, 800],
    ['b', 20, 700],
  ])
  expect(shell.focusedWindow()).toBe(windowManager.get('/repository/a'))
})

it('starts what the project needs and ends it with the window', async () => {
  const repository = await createRepository()
  repository.git('remote', 'add', 'origin', 'https://example.test/shop.git')
  connection.run(
    `UPDATE repositories SET directory_path = ?, runtime_target = ?, sandbox_name = 'box',
     sandbox_data_directory = '/data' WHERE id = 'a'`,
    repository.path,
    RuntimeTarget.DOCKER_SANDBOX,
  )

  const did: unknown[][] = []
  const note =
    (name: string) =>
    (...args: unknown[]) =>
      void did.push([name, ...args])
  const { projectWindows, closeConfirmed } = start({
    worktrees: {
      setWindowRepoPath: note('path'),
      deleteWindowRepoPath: note('no path'),
      getOrCreateWatcher: (directory, paths, hasRemotes) => void did.push(['watch', directory, paths, hasRemotes]),
      releaseWatcher: note('stop watching'),
    },
    sandboxes: {
      acquireForWindow: async (project) => note('hold sandbox')(project.sandbox_name),
      releaseForWindow: async (id) => note('release sandbox')(id),
    },
    processes: { endOfProject: async (id) => note('end agents')(id) },
  })

  const window = projectWindows.open('a')
  await vi.waitFor(() => expect(did).toHaveLength(3))
  expect(did.splice(0)).toEqual([
    ['path', 'a', repository.path],
    ['hold sandbox', 'box'],
    ['watch', repository.path, [repository.path], true],
  ])

  const moved = (await createRepository()).path
  projectWindows.open('a')
  connection.run("UPDATE repositories SET directory_path = ? WHERE id = 'a'", moved)
  projectWindows.open('a')
  await vi.waitFor(() => expect(did).toHaveLength(2))
  expect(did.splice(0)).toEqual([
    ['path', 'a', moved],
    ['watch', moved, [moved], false],
  ])

  await closeConfirmed(window)
  expect(did.splice(0)).toEqual([
    ['end agents', 'a'],
    ['release sandbox', 'a'],
    ...[repository.path, moved].flatMap((path) => [
      ['no path', 'a'],
      ['stop watching', path],
    ]),
  ])

  await closeConfirmed(projectWindows.open('a'))
  await turn()
  expect(did.map(([name]) => name)).not.toContain('watch')
})
