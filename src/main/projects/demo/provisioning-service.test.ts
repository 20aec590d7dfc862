import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { create } from '@bufbuild/protobuf'
import { callsOf, registerService, ServiceRegistry } from '@main/core/calls/service-registry'
import { CredentialService, GetCredentialsResponseSchema } from '@shared/schema/havrindel/v1/credential_pb'
import { ProvisioningService } from '@shared/schema/havrindel/v1/provisioning_pb'
import { expect, it, onTestFinished, vi } from 'vitest'
import { startDemoGitHub } from '../../../../test/builders/demo-github'
import { Reply } from '../../../../test/builders/stand-in'
import { temporaryFolder } from '../../../../test/builders/temporary-folder'
import { parseWorkflow } from '../records/workflow-file'
import { addStockCommands } from '../workflow/stock-commands'
import { validateWorkflow } from '../workflow/validate-workflow'
import { registerProvisioningService } from './provisioning-service'

const resourcesPath = join(import.meta.dirname, '../../../../resources')
const names = { owner: 'acme', repo: 'shop' }

async function start({ isSignedIn = true } = {}) {
  const github = await startDemoGitHub({ automationDelayMs: 60_000 })
  const registry = new ServiceRegistry()
  const providers = { github: { ...github.credential, ...(!isSignedIn && { token: '' }) } }
  registerService(registry, CredentialService, {
    getCredentials: async () => create(GetCredentialsResponseSchema, { credentials: { providers } }),
  })
  registerProvisioningService(registry, { resourcesPath })
  const folder = temporaryFolder()
  const scratch = join(folder, 'tmp')
  mkdirSync(scratch)
  vi.stubEnv('TMPDIR', scratch)
  onTestFinished(() => void vi.unstubAllEnvs())
  return { github, calls: callsOf(registry, ProvisioningService), folder, scratch }
}

it('provisions the board, the shop, the epic with its pull request, and three sub-issues', async () => {
  const { github, calls, folder, scratch } = await start()
  const directoryPath = join(folder, 'clone')
  github.labels.set('ivra', '000000')

  const { cloneUrl } = await calls.confirmDemoRepo({ owner: 'acme', name: 'shop' })
  const { $typeName, ...board } = await calls.createDemoProject(names)
  expect(await calls.pushDemoTemplate({ ...names, ...board })).toMatchObject({ success: true })
  await calls.cloneDemoRepo({ cloneUrl, destinationPath: directoryPath })
  const created = await calls.createDemoIssues({ ...names, ...board, directoryPath })

  expect(created).toMatchObject({ epicNumber: 1, subIssueNumbers: [3, 4, 5] })
  const subIssue = { parent: 1, labels: [], status: 'To Do', body: expect.stringContaining('Part of #1\n') }
  const epic = { title: 'Enhance the Shopping Cart', labels: ['ivra', 'epic'], status: undefined }
  expect(github.issues).toMatchObject(
    [epic, subIssue, subIssue, subIssue].map((issue) => ({ ...issue, assignees: ['ada'], isOnBoard: true })),
  )
  expect(github.labels.get('epic')).toBe('e11d48')
  const head = 'epic/ISSUE-1-enhance-shopping-cart'
  expect(github.hosted.pulls).toMatchObject([{ head, draft: true, body: expect.stringMatching(/\n\nCloses #1$/) }])

  const workflow = parseWorkflow(readFileSync(join(directoryPath, '.ivra/workflows.json'), 'utf8'))
  expect(workflow).toMatchObject({
    demo: true,
    tracker: { owner: { name: 'acme' }, repo: 'shop', projectNumber: 7, statusFieldId: 'PVTSSF_status' },
  })
  expect(workflow.statuses.map(({ id, name }) => [name, workflow.tracker?.statusOptions[id]?.optionId])).toEqual(
    Object.entries(board.statusOptions),
  )
  expect(validateWorkflow(workflow)).toEqual([])
  expect(addStockCommands(workflow), 'opening the clone would rewrite its workflow').toBe(false)
  expect(existsSync(join(directoryPath, '.ivra/workflows.json.template'))).toBe(false)
  expect(readdirSync(scratch)).toEqual([])
})

it.each([
  { owner: 'acme', repo: 'demo-shop-007', board: { ownerId: 'O_acme', title: 'Demo Shop 7' } },
  { owner: 'Ada', repo: 'my-0-0042', board: { ownerId: 'U_ada', title: 'My 0 42' } },
])('names the board of $owner/$repo', async ({ owner, repo, board }) => {
  const { github, calls } = await start()
  await calls.createDemoProject({ owner, repo })
  expect(github.boards).toEqual([board])
})

it('creates the repository with gh, and without it sends the user to the browser', async () => {
  const { github, calls, folder } = await start()
  const request = { owner: 'acme', name: 'new' }
  vi.stubEnv('PATH', folder)
  expect(await calls.createDemoRepo(request)).toMatchObject({
    cloneUrl: '',
    pendingUrl: `${github.url}/new?owner=acme&name=new&visibility=public`,
  })
  expect(await calls.confirmDemoRepo(request)).toMatchObject({ exists: false })

  writeFileSync(join(folder, 'gh'), '#!/bin/sh\necho "$GH_HOST $*" > "$0.log"\n', { mode: 0o755 })
  expect(await calls.createDemoRepo(request)).toMatchObject({ cloneUrl: `${github.url}/acme/new.git`, pendingUrl: '' })
  expect(readFileSync(join(folder, 'gh.log'), 'utf8')).toBe(
    `${new URL(github.url).host} repo create acme/new --public\n`,
  )
  await expect(calls.createDemoRepo({ owner: '--source=.', name: 'x' })).rejects.toThrow('not a valid repository name')
})

it('answers a refused push with its reason, and leaves no temporary files', async () => {
  const { calls, scratch } = await start({ isSignedIn: false })
  const refusal = { success: false, error: expect.stringContaining('Authentication failed') }
  expect(await calls.pushDemoTemplate(names)).toMatchObject(refusal)
  expect(readdirSync(scratch)).toEqual([])
  await expect(calls.createDemoProject(names)).rejects.toThrow('No GitHub credential available')
})

it("passes GitHub's refusals on without the token", async () => {
  const { github, calls } = await start()
  await expect(calls.createDemoProject({ owner: 'nobody', repo: 'x' })).rejects.toThrow(/^GitHub GraphQL errors: \[/)
  github.intercept(({ path }) => path.endsWith('/labels') && new Reply(403, `No ${github.credential.token}`))
  await expect(calls.createDemoIssues(names)).rejects.toThrow('Failed to create "ivra" label: 403 No [redacted]')
})
