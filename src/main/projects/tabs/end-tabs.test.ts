import { expect, it } from 'vitest'
import { createProject } from '../../../../test/builders/project'
import type { TabResources } from './tab-resources'

/** Managers that hold something for every tab and terminal, and note what is asked of them. */
function createResources() {
  const done: string[] = []
  const note = (what: string) => (id?: unknown) => void done.push(id === undefined ? what : `${what} ${id}`)
  const resources: TabResources = {
    claudeSessions: {
      has: () => true,
      gracefulCloseSession: async (id) => note('close claude')(id),
      disposeForWindow: async (ids) => note('close claude')(ids),
      disposeAll: async () => note('close all claude')(),
    },
    otherSessions: [
      { has: () => true, kill: note('kill'), silentKill: note('end'), disposeAll: () => note('end all')() },
    ],
    terminals: {
      has: () => true,
      kill: note('kill terminal'),
      getActiveTabIdsForPage: (pageId) => [`of page ${pageId}`],
      disposeAll: () => note('kill all terminals')(),
    },
    usage: { claude: { register: () => {}, unregister: note('read usage of') } },
  }
  return { resources, done }
}

async function openProject() {
  const { resources, done } = createResources()
  const project = await createProject({ resources })
  const { id: tabId } = await project.createTab('permissions', 'admin')
  await project.calls.updateTabSessionId({ tabId, sessionId: 's1' })
  const terminals = [false, true].map((isRunConfig) =>
    project.calls.createSubtab({ repositoryWindowTabId: tabId, isRunConfig }),
  )
  const subtabIds = (await Promise.all(terminals)).map(({ subtab }) => subtab?.id)
  const left = () =>
    project.connection.queryAll<{ id: string }>('SELECT id FROM repository_window_subtab').map(({ id }) => id)
  return { ...project, tabId, subtabIds, done, left }
}

it('ends everything before the application quits, and keeps tabs and terminals for the next start', async () => {
  const { service, done, subtabIds, left } = await openProject()
  await service.endAll()
  expect(done).toEqual(['close all claude', 'kill all terminals', 'end all'])
  expect(left()).toEqual([subtabIds[0]])
})

it('ends what belongs to the project whose window closes', async () => {
  const { service, id, tabId, done, subtabIds, left } = await openProject()
  await service.endOfProject('another', 3)
  expect(done.splice(0)).toEqual(['close claude ', 'kill terminal of page 3'])
  await service.endOfProject(id, 4)
  expect(done).toEqual([`close claude ${tabId}`, 'kill terminal of page 4', `end ${tabId}`, 'read usage of s1'])
  expect(left()).toEqual([subtabIds[0]])
})

it('ends the agent and the terminals of a deleted command tab', async () => {
  const { calls, id, tabId, done, subtabIds, connection } = await openProject()
  await calls.deleteTab({ repositoryWindowId: id, tabId })
  expect(done.sort()).toEqual(
    [
      'read usage of s1',
      ...subtabIds.map((subtabId) => `kill terminal ${subtabId}`),
      `close claude ${tabId}`,
      `kill terminal ${tabId}`,
      `kill ${tabId}`,
    ].sort(),
  )
  expect(connection.queryAll('SELECT id FROM repository_window_tab')).toEqual([])
})
