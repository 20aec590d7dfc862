import { homedir } from 'node:os'
import { parse } from 'node:path'
import { runProgram } from '@main/core/environment/run-program'

export interface GitIdentity {
  /** git can be run at all. */
  installed: boolean
  hasUserName: boolean
  hasUserEmail: boolean
}

const IDENTITY = ['config', '--null', '--get-regexp', '^(user|committer)\\.(name|email|useconfigonly)$|^includeif\\.']

/**
 * Whether git knows an author outside of single repositories. Someone whose identity differs by directory or repository
 * must not be advised to set one for all: theirs is checked when a project is added.
 */
export async function readGitIdentity(gitPath: string): Promise<GitIdentity> {
  // Ivra itself may have been started in a repository.
  const { stdout, stderr, error } = await run(gitPath, IDENTITY, parse(homedir()).root)
  // Exit code 1 without a message means that neither is set. A Mac without developer tools has a `git` that only fails.
  const missing = typeof error?.code === 'string' || (error?.code === 1 && stderr !== '')
  const isSet = (name: string) =>
    !!process.env[`GIT_COMMITTER_${name.toUpperCase()}`] ||
    stdout
      .split('\0')
      .some((entry) => new RegExp(`^(\\w+\\.(${name}|useconfigonly)|includeif\\..*)\\n.*\\S`).test(entry))
  // git also takes the address from the variable EMAIL.
  return { installed: !missing, hasUserName: isSet('name'), hasUserEmail: isSet('email') || !!process.env.EMAIL }
}

export async function readGitVersion(gitPath: string): Promise<string | undefined> {
  const { stdout, error } = await run(gitPath, ['--version'])
  const version = stdout.trim()
  return error ? undefined : (/git version (.*)/.exec(version)?.[1] ?? version)
}

const run = (program: string, args: string[], cwd?: string) =>
  runProgram({ program, args, options: { cwd, windowsHide: true } })
