import type { DatabaseConnection } from '@main/core/database/connection'
import { listRemotes } from '@main/core/git/remotes'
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
  /** Milliseconds for the server's answer to both attempts together. Without it, git waits as long as it likes. */
  answerWithin?: number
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
  { directory, remote = 'origin', loginFor, env = process.env, answerWithin }: Remote,
  run: (env: NodeJS.ProcessEnv, answerWithin?: number) => Promise<T>,
): Promise<T> {
  const url = (await listRemotes(directory)).find(({ name }) => name === remote)?.url ?? ''
  const login = /^https?:/.test(url) ? await loginFor(url, directory) : undefined
  if (!login) return run(env, answerWithin)

  const end = performance.now() + (answerWithin ?? Infinity)
  return withGitAuth(login, (authorized) => run(authorized, answerWithin)).catch((error) => {
    const rest = answerWithin && Math.ceil(end - performance.now())
    // A server that has not answered the stored account will not answer the user either.
    if (rest !== undefined && rest <= 0) throw error
    return run(env, rest).catch(() => Promise.reject(error))
  })
}
