import { runProgram } from '@main/core/environment/run-program'

export interface GitIdentity {
  /** git can be run at all. */
  installed: boolean
  hasUserName: boolean
  hasUserEmail: boolean
}

const IDENTITY = ['config', '--global', '--includes', '--null', '--get-regexp', '^user\\.(name|email)$']

/** Whether git's global configuration has an author. That of a single repository does not count. */
export async function readGitIdentity(gitPath: string): Promise<GitIdentity> {
  const { stdout, stderr, error } = await run(gitPath, IDENTITY)
  // Exit code 1 without a message means that neither is set. A Mac without developer tools has a `git` that only fails.
  const missing = typeof error?.code === 'string' || (error?.code === 1 && stderr !== '')
  const isSet = (name: string) =>
    stdout.split('\0').some((entry) => entry.startsWith(`${name}\n`) && /\n.*\S/.test(entry))
  return { installed: !missing, hasUserName: isSet('user.name'), hasUserEmail: isSet('user.email') }
}

export async function readGitVersion(gitPath: string): Promise<string | undefined> {
  const { stdout, error } = await run(gitPath, ['--version'])
  const version = stdout.trim()
  return error ? undefined : (/git version (.*)/.exec(version)?.[1] ?? version)
}

const run = (program: string, args: string[]) => runProgram({ program, args, options: { windowsHide: true } })
