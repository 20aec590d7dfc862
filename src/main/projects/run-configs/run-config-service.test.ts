import { readProjectFile, writeProjectFile } from '@main/core/files/project-file'
import { RunConfigService } from '@shared/schema/havrindel/v1/run_config_pb'
import { expect, it } from 'vitest'
import { plainCallsOf } from '../../../../test/builders/calls'
import { createProject } from '../../../../test/builders/project'
import { registerRunConfigService } from './run-config-service'

const FILE = '.ivra/run-configs.json'

async function openProject(text: string) {
  const { id, registry, connection, repository } = await createProject()
  registerRunConfigService(registry, connection)
  writeProjectFile(repository.path, FILE, text)
  const read = () => readProjectFile(repository.path, FILE)
  return { project: { repositoryWindowId: id }, calls: plainCallsOf(registry, RunConfigService), read }
}

it('creates, updates and deletes in a file that was edited by hand', async () => {
  const copies = [{ id: 'b', name: 'Copy' }, { name: 'No id' }, { name: 'Old' }]
  const configurations = [{ id: 'a', note: 'dropped' }, { id: 'b' }, ...copies]
  const { project, calls, read } = await openProject(JSON.stringify({ configurations }))
  await calls.createRunConfiguration({ ...project, name: 'Web', commands: [{ id: 'x', name: 'Dev', command: 'vite' }] })
  await calls.updateRunConfiguration({ ...project, configuration: { id: 'a', name: 'Api' } })
  await calls.deleteRunConfiguration({ ...project, configurationId: 'b' })
  const old = (await calls.listRunConfigurations(project)).configurations.find(({ name }) => name === 'Old')
  await calls.deleteRunConfiguration({ ...project, configurationId: old?.id ?? '' })

  const id = expect.stringMatching(/^[\da-f-]{36}$/)
  expect(JSON.parse(read() ?? '').configurations).toEqual([
    { id: 'a', name: 'Api', commands: [] },
    { id: 'b#3', name: 'Copy', commands: [] },
    { id: '#4', name: 'No id', commands: [] },
    { id, name: 'Web', commands: [{ id, name: 'Dev', command: 'vite' }] },
  ])
  const update = calls.updateRunConfiguration({ ...project, configuration: { id: 'b' } })
  await expect(update).rejects.toThrow('Configuration not found: b')
})

it.each([
  ['{"configurations": [', 'Malformed JSON in run-configs.json'],
  ['{"configurations": {}}', 'Invalid format: expected { configurations: [...] }'],
])('reports %s and leaves it as it is', async (text, error) => {
  const { project, calls, read } = await openProject(text)
  expect(await calls.listRunConfigurations(project)).toMatchObject({ configurations: [], error })
  await expect(calls.createRunConfiguration({ ...project, name: 'Web' })).rejects.toThrow(error)
  expect(read()).toBe(text)
})
