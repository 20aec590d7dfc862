import { expect, it } from 'vitest'
import { createProject } from '../../../../test/builders/project'

/** Something runs on every tab and sub-tab; `done` notes what is asked of it. */
async function openProject(role = 'admin') {
  const done: string[] = []
  const note = (what: string) => async (id?: string) => void done.push(id ? `${what} ${id}` : what)
  const project = await createProject({
    processes: {
      has: () => true,
      settleRuns: async () => {},
      end: note('end'),
      endOfProject: note('end project'),
      endAll: note('end all'),
    },
    ingestions: { claude: { register: () => {}, reingest: async () => true, unregister: note('read usage of') } },
  })
  const { id: tabId } = await project.createTab('permissions', role)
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
  expect(done).toEqual(['end all'])
  expect(left()).toEqual([subtabIds[0]])
})

it('ends what belongs to the project whose window closes', async () => {
  const { service, id, done, subtabIds, left } = await openProject()
  await service.endOfProject('another')
  expect(done.splice(0)).toEqual(['end project another'])
  await service.endOfProject(id)
  expect(done).toEqual([`end project ${id}`, 'read usage of s1'])
  expect(left()).toEqual([subtabIds[0]])
})

it.each(['admin', 'worker'])('ends the agent and the terminals of a deleted %s tab', async (role) => {
  const { calls, id, tabId, done, subtabIds, createTab, listTabs } = await openProject(role)
  await createTab('another', role)
  await calls.deleteTab({ repositoryWindowId: id, tabId })
  expect(done).toEqual([...[tabId, ...subtabIds].map((ended) => `end ${ended}`), 'read usage of s1'])
  expect((await listTabs()).map((tab) => tab.id)).not.toContain(tabId)
})
