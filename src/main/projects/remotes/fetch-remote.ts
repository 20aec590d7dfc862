import { ANSWER_LIMIT_MS, type git } from '@main/core/git/git'
import { gitWithRetry } from '@main/core/git/retry-on-git-lock'
import { afterRunningFetch } from './fetch-turn'
import { type LoginFor, withRemoteLogin } from './remote-login'

interface FetchOptions extends Pick<NonNullable<Parameters<typeof git>[2]>, 'env' | 'signal'> {
  loginFor: LoginFor
}

/**
 * Fetches with the stored account, or else with what the user has set up for git. That may ask for a password while nobody
 * is there, and every agent's start waits for a running fetch, so the server has to answer within the limit.
 */
export async function fetchRemote(
  directory: string,
  remote: string,
  { signal, ...options }: FetchOptions,
): Promise<void> {
  await afterRunningFetch({ directory, remote, signal }, () =>
    withRemoteLogin({ directory, remote, answerWithin: ANSWER_LIMIT_MS, ...options }, (env, answerWithin) =>
      gitWithRetry(directory, ['fetch', remote], { env, answerWithin, signal }),
    ),
  )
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
