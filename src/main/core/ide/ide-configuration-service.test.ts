import { type IdeConfiguration, IdeConfigurationService } from '@shared/schema/havrindel/v1/ide_configuration_pb'
import { expect, it } from 'vitest'
import { openTestDatabase } from '../../../../test/builders/database'
import { callsOf, ServiceRegistry } from '../calls/service-registry'
import { registerIdeConfigurationService } from './ide-configuration-service'

async function startService() {
  const registry = new ServiceRegistry()
  const pushes: IdeConfiguration[][] = []
  registerIdeConfigurationService(registry, {
    connection: await openTestDatabase(),
    onUpdate: (list) => pushes.push(list),
  })
  const calls = callsOf(registry, IdeConfigurationService)
  const { configurations } = await calls.listIdeConfigurations({})
  const idOf = (name: string) => configurations.find((each) => each.name === name)?.id
  return { calls, pushes, builtIn: configurations, idOf }
}

/** The active editors, the default one with a star. */
const menuOf = ({ configurations }: { configurations: IdeConfiguration[] }) =>
  configurations.filter((ide) => ide.isActive || ide.isDefault).map((ide) => `${ide.isDefault ? '*' : ''}${ide.name}`)

it('keeps exactly one active editor as the default', async () => {
  const { calls, idOf, pushes } = await startService()
  const answers = [
    await calls.updateIdeConfiguration({ id: idOf('VS Code'), isActive: false }),
    await calls.updateIdeConfiguration({ id: idOf('VS Code'), isActive: true }),
    await calls.setDefaultIdeConfiguration({ id: idOf('Rider') }),
    await calls.deleteIdeConfiguration({ id: idOf('Rider') }),
  ]
  expect(answers.map(menuOf)).toEqual([
    ['*Cursor', 'Zed', 'Windsurf', 'IntelliJ IDEA'],
    ['VS Code', '*Cursor', 'Zed', 'Windsurf', 'IntelliJ IDEA'],
    ['VS Code', 'Cursor', 'Zed', 'Windsurf', 'IntelliJ IDEA', '*Rider'],
    ['*VS Code', 'Cursor', 'Zed', 'Windsurf', 'IntelliJ IDEA'],
  ])
  expect(pushes).toEqual(answers.map(({ configurations }) => configurations))
})

it('appends new editors, makes the only one the default, and updates only the given fields', async () => {
  const { calls, builtIn } = await startService()
  for (const { id } of builtIn) await calls.deleteIdeConfiguration({ id })
  const [vim] = (await calls.createIdeConfiguration({ name: 'Vim', command: 'vim {path}' })).configurations
  await calls.createIdeConfiguration({ name: 'Emacs', command: 'emacs {path}' })
  expect((await calls.updateIdeConfiguration({ id: vim?.id, command: 'gvim {path}' })).configurations).toMatchObject([
    { name: 'Vim', command: 'gvim {path}', sortOrder: 0, isDefault: true, isActive: true },
    { name: 'Emacs', command: 'emacs {path}', sortOrder: 1, isDefault: false, isActive: true },
  ])
})
