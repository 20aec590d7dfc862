import { readdir } from 'node:fs/promises'
import { create } from '@bufbuild/protobuf'
import { detectDefaultBranch } from '@main/core/git/default-branch'
import { git } from '@main/core/git/git'
import { readRemoteUrls } from '@main/integrations'
import {
  type ValidateGitDirectoryResponse,
  ValidateGitDirectoryResponseSchema,
} from '@shared/schema/havrindel/v1/repository_window_pb'
import { findTracker } from '@shared/trackers'
import { resolveTrackerDefaults } from '../records/load-workflow'
import { exists } from '../records/path-access'
import { assertNoOtherBranch } from './initialize-repository'
import { inspectRepository } from './inspect-repository'
import { readGitUserName } from './vcs-username'

/**
 * Tells the add-project screens what a directory is. It fails for one that git refuses to look into: a repository of
 * another user's would seem to be a plain folder, ready to be made a new one.
 */
export async function validateDirectory(directory: string): Promise<ValidateGitDirectoryResponse> {
  if (!(await exists(directory))) return create(ValidateGitDirectoryResponseSchema)
  const [entries, detectedProvider, repository] = await Promise.all([
    readdir(directory).catch(() => undefined),
    detectProvider(directory),
    inspectRepository(directory),
  ])
  // The page would otherwise announce a first commit, which is then refused.
  if (repository?.isRoot && !repository.hasCommit && !detectedProvider) await assertNoOtherBranch(directory)
  const [gitUserName, remoteUrls, remoteNames, featureBranch] = repository
    ? await Promise.all([
        readGitUserName(directory),
        readRemoteUrls(directory),
        git(directory, ['remote']),
        findFeatureBranch(directory),
      ])
    : []
  return create(ValidateGitDirectoryResponseSchema, {
    directoryExists: true,
    isDirectoryEmpty: entries?.length === 0,
    isGitRepository: repository !== undefined,
    gitUserName,
    isRepositoryRoot: repository?.isRoot,
    isMainWorktree: repository?.isMainWorktree,
    hasInitialCommit: repository?.hasCommit,
    detectedProvider,
    remoteUrls,
    hasOrigin: remoteNames?.stdout.split('\n').includes('origin'),
    featureBranch,
  })
}

/** Undefined when the default branch is checked out, or none. */
async function findFeatureBranch(directory: string): Promise<string | undefined> {
  const head = await git(directory, ['symbolic-ref', '--quiet', '--short', 'HEAD'], { allow: [0, 1] })
  const branch = head.stdout.trim()
  return branch && branch !== (await detectDefaultBranch(directory)) ? branch : undefined
}

async function detectProvider(directory: string): Promise<string> {
  const { provider = '' } = (await resolveTrackerDefaults(directory)) ?? {}
  return findTracker(provider) ? provider : ''
}
