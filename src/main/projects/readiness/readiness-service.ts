import { create } from '@bufbuild/protobuf'
import { registerService, type ServiceRegistry } from '@main/core/calls/service-registry'
import { gitLoginOf, readStoredAccounts } from '@main/integrations'
import {
  CheckReadinessResponseSchema,
  CloneRepositoryResponseSchema,
  ListGitHubReposResponseSchema,
  ReadinessService,
} from '@shared/schema/havrindel/v1/readiness_pb'
import { cloneRepository } from '../remotes/clone-repository'
import { checkReadiness } from './check-readiness'
import { detectRemote } from './detect-remote'
import { listGitHubRepos } from './github-repositories'
import type { Programs } from './programs'

interface ReadinessNeeds {
  programs: Programs
}

/** Checks the user's machine and accounts. A problem is reported in the answer, not as an error. */
export function registerReadinessService(registry: ServiceRegistry, { programs }: ReadinessNeeds): void {
  const readAccounts = () => readStoredAccounts(registry)
  const readGitHubAccount = async () => (await readAccounts().catch(() => undefined))?.github

  registerService(registry, ReadinessService, {
    checkReadiness: async () =>
      create(CheckReadinessResponseSchema, { result: await checkReadiness(programs, readAccounts()) }),
    detectRemote: ({ directoryPath }) => detectRemote(directoryPath, readAccounts),
    listGitHubRepos: async () =>
      create(ListGitHubReposResponseSchema, { repos: await listGitHubRepos(await readGitHubAccount()) }),
    async cloneRepository({ cloneUrl, destinationPath }) {
      const loginFor = async () => gitLoginOf('github', await readGitHubAccount())
      const { signal } = new AbortController()
      const result = await cloneRepository(cloneUrl, destinationPath, { loginFor, signal, onLine: () => {} })
      return create(CloneRepositoryResponseSchema, { ...result, path: result.success ? destinationPath : '' })
    },
  })
}
