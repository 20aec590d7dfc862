import { git } from '@main/core/git/git'

/**
 * Fails where no configuration says who commits. git would guess it from the computer's name, and agents' commits would
 * be published under that. The answer can differ from one directory to the next.
 */
export async function assertGitIdentity(directory: string): Promise<void> {
  // git takes the address from this variable, but not with useConfigOnly.
  const options = process.env.EMAIL ? [] : ['-c', 'user.useConfigOnly=true']
  const question = [...options, 'var', 'GIT_COMMITTER_IDENT']
  if ((await git(directory, question, { allow: [0, 128] })).code === 0) return
  throw new Error(
    `Git has no name or email address for your commits in ${directory}. Add user.name and user.email to the git configuration that applies there, then try again.`,
  )
}
