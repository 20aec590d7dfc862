import { realpath } from 'node:fs/promises'
import { GitError, git } from '@main/integrations'

export interface RepositoryFacts {
  isBare: boolean
  /** The directory itself holds the working tree, not a folder above it. */
  isRoot: boolean
  /** Neither a linked worktree nor a submodule. */
  isMainWorktree: boolean
  hasCommit: boolean
}

/** What git says about a directory; undefined when it is in no repository. */
export async function inspectRepository(directory: string): Promise<RepositoryFacts | undefined> {
  const [place, commit] = await Promise.all([
    ask(directory, ['rev-parse', '--is-bare-repository', '--git-dir', '--show-toplevel']),
    ask(directory, ['rev-parse', '--verify', 'HEAD']),
  ])
  const [isBare, gitDirectory, ...root] = place.stdout.trimEnd().split('\n')
  // Without a working tree git fails, after it has told the rest.
  if (!gitDirectory) {
    if (place.stderr.includes('not a git repository')) return undefined
    throw new GitError(place)
  }
  return {
    isBare: isBare === 'true',
    isRoot: place.code === 0 && (await realpath(root.join('\n'))) === (await realpath(directory)),
    isMainWorktree: gitDirectory === '.git',
    hasCommit: commit.code === 0,
  }
}

function ask(directory: string, args: string[]) {
  return git(directory, args, { allow: [0, 128], env: { ...process.env, LC_ALL: 'C' } }).catch(explainMissingGit)
}

/** For the failures of git in a directory that exists. */
export function explainMissingGit(error: unknown): never {
  if (error instanceof GitError) throw error
  throw new Error('Git could not be started. Check that it is installed, then try again.', { cause: error })
}
