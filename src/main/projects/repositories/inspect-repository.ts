import { realpath } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { GitError, git } from '@main/core/git/git'
import { exists } from '../records/path-access'

interface RepositoryFacts {
  isBare: boolean
  /** The directory itself holds the working tree, not a folder above it. */
  isRoot: boolean
  isMainWorktree: boolean
  hasCommit: boolean
}

/**
 * Asks git about the repository that a directory is in; undefined when there is none, or one that ignores it. Throws when
 * it is of no use.
 */
export async function inspectRepository(directory: string): Promise<RepositoryFacts | undefined> {
  const questions = ['--is-bare-repository', '--git-dir', '--git-common-dir', '--show-toplevel', 'HEAD']
  // git prints one line per question and stops at the first without an answer: a bare repository has no top level.
  const answer = await git(directory, ['rev-parse', ...questions], { allow: [0, 128] }).catch(explainMissingGit)
  const [isBare, gitDirectory, commonDirectory = '', root] = answer.stdout.split('\n')
  if (!gitDirectory) {
    if (!answer.stderr.includes('not a git repository')) throw new GitError(answer)
    // Taken for a plain folder, it would get a second repository.
    if (!(await exists(join(directory, '.git')))) return undefined
    throw new Error(
      `Git can't read this repository: ${directory}. Its .git is damaged, or belongs to a repository that was moved or deleted.`,
    )
  }
  const isRoot = !!root && (await realpath(root)) === (await realpath(directory))
  // For example below a home directory whose settings are kept in git.
  if (root && !isRoot && (await isIgnored(directory))) return undefined
  const isMainWorktree = gitDirectory === '.git'
  // In its list of worktrees, git names such a repository by the place of its data, where no files are.
  if (isRoot && !isMainWorktree && resolve(directory, commonDirectory) === resolve(directory, gitDirectory)) {
    throw new Error(
      `This repository keeps git's data in another directory, as submodules do, and agents can't work in it: ${directory}. Please clone it to a place of its own, and select the clone.`,
    )
  }
  return {
    isBare: isBare === 'true',
    isRoot,
    isMainWorktree,
    hasCommit: answer.code === 0,
  }
}

async function isIgnored(directory: string): Promise<boolean> {
  return (await git(directory, ['check-ignore', '--quiet', '.'], { allow: [0, 1] })).code === 0
}

/** For the failures of git in a directory that exists. */
export function explainMissingGit(error: unknown): never {
  if (error instanceof GitError) throw error
  throw new Error('Git could not be started. Check that it is installed, then try again.', { cause: error })
}
