import { realpath } from 'node:fs/promises'
import { GitError, git } from '@main/core/git/git'

interface RepositoryFacts {
  isBare: boolean
  /** The directory itself holds the working tree, not a folder above it. */
  isRoot: boolean
  /** Neither a linked worktree nor a submodule. */
  isMainWorktree: boolean
  hasCommit: boolean
}

/** Asks git about the repository that a directory is in; undefined when there is none. */
export async function inspectRepository(directory: string): Promise<RepositoryFacts | undefined> {
  const questions = ['--is-bare-repository', '--git-dir', '--show-toplevel', 'HEAD']
  const options = { allow: [0, 128], env: { ...process.env, LC_ALL: 'C' } }
  // git prints one line per question and stops at the first without an answer: a bare repository has no top level.
  const answer = await git(directory, ['rev-parse', ...questions], options).catch(explainMissingGit)
  const [isBare, gitDirectory, root] = answer.stdout.split('\n')
  if (!gitDirectory) {
    if (answer.stderr.includes('not a git repository')) return undefined
    throw new GitError(answer)
  }
  return {
    isBare: isBare === 'true',
    isRoot: !!root && (await realpath(root)) === (await realpath(directory)),
    isMainWorktree: gitDirectory === '.git',
    hasCommit: answer.code === 0,
  }
}

/** For the failures of git in a directory that exists. */
export function explainMissingGit(error: unknown): never {
  if (error instanceof GitError) throw error
  throw new Error('Git could not be started. Check that it is installed, then try again.', { cause: error })
}
