import { join } from 'node:path'
import { create } from '@bufbuild/protobuf'
import { registerService, type ServiceRegistry } from '@main/core/calls/service-registry'
import { runProgram } from '@main/core/environment/run-program'
import { logger } from '@main/core/logging/logger'
import { githubWebRoot, hostOf, readStoredAccounts } from '@main/integrations'
import { errorMessageOf } from '@shared/error-message'
import {
  CloneDemoRepoResponseSchema,
  ConfirmDemoRepoResponseSchema,
  CreateDemoIssuesResponseSchema,
  CreateDemoProjectResponseSchema,
  CreateDemoRepoResponseSchema,
  ProvisioningService,
  PushDemoTemplateResponseSchema,
} from '@shared/schema/havrindel/v1/provisioning_pb'
import { createGitHubProjectWithStatuses } from './demo-board'
import { connectGitHub, type DemoGitHub, isSuccess } from './demo-github'
import { createDemoIssues } from './demo-issues'
import { cloneUrlOf, fullNameOf, runGitCommands } from './demo-repository'
import { pushDemoTemplate } from './demo-template'

const GH_TIMEOUT_MS = 60_000

/**
 * Sets up the demo project on GitHub. Each step needs results of earlier ones, so a caller runs them in the order in
 * which they stand here.
 */
export function registerProvisioningService(registry: ServiceRegistry, { resourcesPath }: { resourcesPath: string }) {
  const readAccount = async () => (await readStoredAccounts(registry)).github

  registerService(registry, ProvisioningService, {
    async createDemoRepo({ owner, name }) {
      const fullName = fullNameOf(owner, name)
      const account = await readAccount()
      const server = githubWebRoot(account)
      const address = (await createWithGh(server, fullName))
        ? { cloneUrl: cloneUrlOf(account, fullName) }
        : { pendingUrl: `${server}/new?${new URLSearchParams({ owner, name, visibility: 'public' })}` }
      return create(CreateDemoRepoResponseSchema, { owner, repo: name, ...address })
    },

    async confirmDemoRepo({ owner, name }) {
      const account = await readAccount()
      const cloneUrl = account?.token ? await findCloneUrl(connectGitHub(account), fullNameOf(owner, name)) : undefined
      return create(ConfirmDemoRepoResponseSchema, { exists: cloneUrl !== undefined, cloneUrl })
    },

    async createDemoProject({ owner, repo }) {
      const board = await createGitHubProjectWithStatuses(connectGitHub(await readAccount()), owner, repo)
      return create(CreateDemoProjectResponseSchema, board)
    },

    async pushDemoTemplate(request) {
      try {
        await pushDemoTemplate(await readAccount(), join(resourcesPath, 'demo-app'), request)
        return create(PushDemoTemplateResponseSchema, { success: true })
      } catch (error) {
        return create(PushDemoTemplateResponseSchema, { error: errorMessageOf(error) || 'PushDemoTemplate failed' })
      }
    },

    async cloneDemoRepo({ cloneUrl, destinationPath }) {
      await runGitCommands(await readAccount(), process.cwd(), [['clone', '--', cloneUrl, destinationPath]])
      return create(CloneDemoRepoResponseSchema, { localPath: destinationPath })
    },

    async createDemoIssues(request) {
      return create(CreateDemoIssuesResponseSchema, await createDemoIssues(await readAccount(), request))
    },
  })
}

/** Uses the sign-in of `gh` itself. False when it is missing, not signed in, or the name is taken. */
async function createWithGh(server: string, fullName: string): Promise<boolean> {
  const { error } = await runProgram({
    program: 'gh',
    args: ['repo', 'create', fullName, '--public'],
    options: { env: { ...process.env, GH_HOST: hostOf(server) }, timeout: GH_TIMEOUT_MS, windowsHide: true },
  })
  if (error) logger.debug('provisioning', 'createDemoRepo', `gh CLI failed: ${error.message}`)
  return !error
}

async function findCloneUrl(github: DemoGitHub, fullName: string): Promise<string | undefined> {
  const log = (message: string) => logger.debug('provisioning', 'confirmDemoRepo', message)
  log(`Polling ${github.root}/repos/${fullName}`)
  const answer = await github.get(`/repos/${fullName}`)
  log(`Response: ${answer.status}`)
  const cloneUrl = isSuccess(answer) ? github.parse<{ clone_url: string }>(answer).clone_url : undefined
  log(cloneUrl ? `Found repo, clone_url=${cloneUrl}` : `Not found: ${github.bodyOf(answer)}`)
  return cloneUrl
}
