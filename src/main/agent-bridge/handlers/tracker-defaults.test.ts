import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { TrackerParams } from '@shared/issues'
import { IvraDirectoryService } from '@shared/schema/havrindel/v2/ivra_directory_pb'
import { expect, it } from 'vitest'
import { plainCallsOf } from '../../../../test/builders/calls'
import { writeFiles } from '../../../../test/builders/files'
import { createTrackedProject } from '../../../../test/builders/tracked-project'

it('gives a tracker the owner and repository of the remote where its workflow names none', async () => {
  const github = (_account: unknown, params: TrackerParams) => ({ getIssue: async () => params })
  const project = await createTrackedProject({ remote: { trackers: { github }, sourceControl: {} } as never })
  const { repository, credentials, handleRequest } = project
  const { id: tab_id } = await project.createTab('Agent', 'worker')
  repository.git('remote', 'add', 'origin', 'git@github.com:acme/shop.git')
  await credentials.setCredential({ provider: 'github', credential: { token: 'secret' } })

  for (const [tracker, repo] of [
    [{}, 'shop'],
    [{ repo: 'issues' }, 'issues'],
  ] as const) {
    writeFiles(repository.path, {
      '.ivra/workflows.json': JSON.stringify({ tracker: { provider: 'github', ...tracker } }),
    })
    expect(await handleRequest('getIssue', { tab_id, issue_number: 1 })).toMatchObject({
      ...{ provider: 'github', scm_provider: 'github', scm_host: 'github.com', scm_project_path: 'acme/shop' },
      ...{ project_owner: 'acme', repo },
    })
  }
})

it("gives an issue without a status the workflow's ready status, whatever it is called", async () => {
  const { repository, registry, createTab, handleRequest } = await createTrackedProject()
  const workflow = readFileSync(join(repository.path, '.ivra/workflows.json'), 'utf8')
  writeFiles(repository.path, { '.ivra/workflows.json': workflow.replace('"To Do"', '"Backlog"') })
  await plainCallsOf(registry, IvraDirectoryService).syncIvraDirectory({ directoryPath: repository.path })
  const { id: tab_id } = await createTab('Agent', 'worker')

  await handleRequest('createIssue', { tab_id, title: 'New', body: '' })
  expect(await handleRequest('getIssue', { tab_id, issue_number: 1 })).toMatchObject({ status: 'Backlog' })
})
