import type { DatabaseConnection } from '@main/core/database/connection'
import { git } from '@main/core/git/git'
import { type GitLogin, type Providers, withGitAuth } from '@main/integrations'
import { projectOf } from './work-base'

/** The stored account on the server of an address. With a directory, its project's own account comes first. */
export type LoginFor = (url: string, directory?: string) => GitLogin | undefined | Promise<GitLogin | undefined>

interface LoginNeeds {
  connection: DatabaseConnection
  providers: Pick<Providers, 'loginFor'>
}

interface Remote {
  directory: string
  /** "origin" by default. */
  remote?: string
  loginFor: LoginFor
  /** For the attempt without the stored account. */
  env?: NodeJS.ProcessEnv
}

export function createLoginLookup({ connection, providers }: LoginNeeds): LoginFor {
  return async (url, directory) =>
    providers.loginFor(url, directory ? (await projectOf(connection, directory)).id : undefined)
}

/**
 * Runs a fetch or a push with the stored account, and when that fails, with what the user has set up for git. When both
 * fail it throws the first error: the second usually says only that git has no password.
 */
export async function withRemoteLogin<T>(
  { directory, remote = 'origin', loginFor, env = process.env }: Remote,
  run: (env: NodeJS.ProcessEnv) => Promise<T>,
): Promise<T> {
  const url = (await git(directory, ['remote', 'get-url', remote], { allow: [0, 2, 128] })).stdout.trim()
  const login = /^https?:/.test(url) ? await loginFor(url, directory) : undefined
  if (!login) return run(env)
  return withGitAuth(login, run).catch((error) => run(env).catch(() => Promise.reject(error)))
}
