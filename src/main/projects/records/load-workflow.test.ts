import { resolveRoleStatusDisplayNames } from '@shared/workflow-statuses'
import { expect, it } from 'vitest'
import { openTestDatabase } from '../../../../test/builders/database'
import { writeFiles } from '../../../../test/builders/files'
import { temporaryFolder } from '../../../../test/builders/temporary-folder'
import { resolveTrackerDefaults, resolveWorkflowConfig } from './load-workflow'

const FILE = '.ivra/workflows.json'

it("reads the workflow of a tab's project as it stands", async () => {
  const [project, connection] = [temporaryFolder(), await openTestDatabase()]
  connection.run("INSERT INTO repositories (id, name, directory_path) VALUES ('p', 'shop', ?)", project)
  connection.run("INSERT INTO repository_window_tab (id, repository_window_id, name) VALUES ('t', 'p', 'one')")
  const workerStatuses = (tabId = 't') =>
    resolveRoleStatusDisplayNames(resolveWorkflowConfig(connection, tabId), 'worker')
  expect(workerStatuses()).toEqual([])

  const statuses = [
    { id: 'ready', name: 'To Do' },
    { id: 'again', name: 'Rework' },
  ]
  const entries = [{ status: 'again' }, { status: 'gone' }, { status: 'ready' }]
  // As an editor on Windows saves it.
  writeFiles(project, { [FILE]: `\uFEFF${JSON.stringify({ statuses, queue: { worker: { entries } } })}` })
  expect(workerStatuses()).toEqual(['Rework', 'To Do'])
  expect(workerStatuses('unknown')).toEqual([])

  writeFiles(project, { [FILE]: '{' })
  expect(workerStatuses()).toEqual([])
})

it.each([
  {
    tracker: {
      provider: 'github',
      label: 'bots',
      owner: { name: 'acme', type: 'OWNER_TYPE_ORGANIZATION' },
      repo: 'shop',
      projectNumber: 7,
      statusFieldId: 'F1',
    },
    parameters: {
      provider: 'github',
      label: 'bots',
      project_owner: 'acme',
      owner_type: 'organization',
      repo: 'shop',
      project_identifier: '7',
      status_field_id: 'F1',
    },
  },
  {
    tracker: { jira: { site: 'shop.atlassian.net', projectKey: 'SHOP' }, owner: { type: 'robot' } },
    parameters: { site: 'shop.atlassian.net', project_key: 'SHOP' },
  },
  {
    tracker: { linear: { teamId: 't1', teamKey: 'SHO', usesCycles: true } },
    parameters: { team_id: 't1', team_key: 'SHO', uses_cycles: 'true' },
  },
  { tracker: { linear: { usesCycles: false }, label: '' }, parameters: undefined },
  { tracker: undefined, parameters: undefined },
])('turns the tracker $tracker into parameters', async ({ tracker, parameters }) => {
  const project = temporaryFolder()
  writeFiles(project, { [FILE]: JSON.stringify({ tracker }) })
  expect(await resolveTrackerDefaults(project)).toEqual(parameters)
})
