import { CredentialService } from '@shared/schema/havrindel/v1/credential_pb'
import { IvraDirectoryService } from '@shared/schema/havrindel/v2/ivra_directory_pb'
import type { Page } from 'playwright-core'
import { expect } from 'vitest'
import type { HostedRepository } from './hosted-repository'
import { callFromPage } from './page-calls'
import type { startProgram } from './program'
import type { TestRepository } from './repository'
import { acceptAgreement, chooseProjectFolder } from './start-page'

/** Pushes `main` to the host, and makes the host's address the origin. */
export function publish(
  { git }: Pick<TestRepository, 'git'>,
  { hosted, remoteUrl }: { hosted: HostedRepository; remoteUrl: string },
) {
  git('remote', 'add', 'origin', hosted.path)
  git('push', '--quiet', '--no-follow-tags', '--set-upstream', 'origin', 'main')
  git('remote', 'set-url', 'origin', remoteUrl)
}

/** Accepts the agreement, signs in to `accounts`, and commits and pushes Ivra's files in a project's directory. */
export async function setUpProject(start: Page, directoryPath: string, accounts: Record<string, object>) {
  await acceptAgreement(start)
  for (const [provider, credential] of Object.entries(accounts)) {
    await callFromPage(start, CredentialService.method.setCredential, { provider, credential })
  }
  const { syncIvraDirectory, commitSetupChanges } = IvraDirectoryService.method
  await callFromPage(start, syncIvraDirectory, { directoryPath, mergeRecommendedPermissions: true })
  expect(await callFromPage(start, commitSetupChanges, { directoryPath })).toMatchObject({ pushed: true })
}

/** Adds a directory that is set up, and answers its window. */
export async function openProject(
  start: Page,
  directoryPath: string,
  { window }: Pick<Awaited<ReturnType<typeof startProgram>>, 'window'>,
): Promise<Page> {
  await chooseProjectFolder(start, directoryPath)
  return window('/repository/')
}
