import type { WindowEndpoint } from '@main/core/window-bridge/window-endpoint'
import { expect, it } from 'vitest'
import { openTestDatabase } from '../../../../test/builders/database'
import { writeFiles } from '../../../../test/builders/files'
import { createRepository } from '../../../../test/builders/repository'
import { temporaryFolder } from '../../../../test/builders/temporary-folder'
import { registerWorkflowRequests } from './workflow-requests'

const PLAN = '.ivra/custom/templates/plan.md'
const PR_URL = 'https://github.com/acme/shop/pull/1'

/** The branch "hosted" stands for the default branch of origin. */
async function openProject(base: 'main' | 'hosted') {
  const project = await createRepository({
    '.ivra/commands/custom/work.md': '`@templates/plan.md`',
    [PLAN]: 'Old plan',
  })
  project.git('branch', 'hosted')
  project.git('remote', 'add', 'origin', 'https://github.com/acme/shop.git')
  const resourcesPath = temporaryFolder()
  writeFiles(resourcesPath, { 'ivra/templates/plan.md': 'Shipped plan' })
  const answers = new Map<string, (window: undefined, ...args: unknown[]) => unknown>()
  const endpoint = { handle: (member: string, answer: never) => answers.set(member, answer) }
  registerWorkflowRequests(endpoint as unknown as WindowEndpoint, {
    resourcesPath,
    connection: await openTestDatabase(),
    resolveWorkBase: async () => ({ branch: 'main', ref: base, isRemote: base === 'hosted' }),
    openTemplateHost: async () => ({ commitFiles: async () => {}, createPr: async () => ({ url: PR_URL }) }),
  })
  const ask = (member: string, ...args: unknown[]) => answers.get(member)?.(undefined, ...args)
  return {
    ...project,
    ask,
    load: (command = 'work') => ask('ivraDirectory.getAssembledCommandSegments', command, project.path),
    save: (content: string) =>
      ask('ivraDirectory.saveTemplateChanges', project.path, [{ file: 'plan.md', content }], 'p'),
  }
}

const showing = (content: string, prUrl?: string) => ({ segments: [{ content, prUrl }] })

it('answers with nothing for an unknown command or tab', async () => {
  const { ask, load } = await openProject('main')
  expect(await load('none')).toEqual({ commandName: 'none', segments: [] })
  expect(await ask('workflows.getRoleStatuses', '', 'worker')).toEqual([])
})

it('shows a saved template while another branch is checked out, and one that is edited by hand', async () => {
  const { path, git, load, save } = await openProject('main')
  git('checkout', '--quiet', '-b', 'feature')
  await save('New plan')
  expect(await load()).toMatchObject(showing('New plan'))

  git('checkout', '--quiet', 'main')
  writeFiles(path, { [PLAN]: 'By hand' })
  expect(await load()).toMatchObject(showing('By hand'))
})

it('shows a saved template while it is in a pull request, and then the base, which is never pulled', async () => {
  const { git, commit, load, save } = await openProject('hosted')
  await save('New plan')
  expect(await load()).toMatchObject(showing('New plan', PR_URL))

  await commit('hosted', { [PLAN]: 'New plan, reviewed' })
  git('checkout', '--quiet', 'main')
  expect(await load()).toMatchObject(showing('New plan, reviewed'))

  git('checkout', '--quiet', 'hosted')
  git('rm', '--quiet', PLAN)
  git('commit', '--quiet', '--message', 'Use the shipped plan')
  git('checkout', '--quiet', 'main')
  expect(await load()).toMatchObject(showing('Shipped plan'))
})
