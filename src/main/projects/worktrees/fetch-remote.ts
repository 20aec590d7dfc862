import { git } from '@main/core/git/git'
import { retryOnGitLock } from '@main/core/git/retry-on-git-lock'
import { type GitLogin, withGitAuth } from '@main/integrations'

/** The user's stored account on the server of an address, if there is one. */
export type LoginFor = (url: string) => GitLogin | undefined | Promise<GitLogin | undefined>

interface FetchOptions {
  loginFor?: LoginFor
  env?: NodeJS.ProcessEnv
  timeout?: number
}

/** Fetches with the stored account, or else with what the user has set up for git. */
export async function fetchRemote(
  directory: string,
  remote: string,
  { loginFor, env = process.env, timeout }: FetchOptions = {},
): Promise<void> {
  const fetch = (environment: NodeJS.ProcessEnv) =>
    retryOnGitLock(() => git(directory, ['fetch', remote], { env: { ...environment, LC_ALL: 'C' }, timeout }))

  const url = (await git(directory, ['remote', 'get-url', remote], { allow: [0, 2, 128] })).stdout.trim()
  const login = /^https?:/.test(url) ? await loginFor?.(url) : undefined
  const fetched = login && (await withGitAuth(login, fetch).catch(() => undefined))
  if (!fetched) await fetch(env)
}

/** Makes git fail where it would ask for a password, in a terminal or in a window. */
export function unattended(): NodeJS.ProcessEnv {
  return {
    ...process.env,
    GCM_INTERACTIVE: 'never',
    GIT_ASKPASS: '',
    // ssh finds the terminal by itself, unless it has to ask this program, which never answers.
    SSH_ASKPASS: 'false',
    SSH_ASKPASS_REQUIRE: 'force',
  }
}
