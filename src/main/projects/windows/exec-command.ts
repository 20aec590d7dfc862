import { ANSWER_LIMIT_MS, GitError, GitStoppedError, git } from '@main/core/git/git'
import { assertAllowedCommand, IpcValidationError } from '@main/core/validation/call-arguments'
import { errorMessageOf } from '@shared/error-message'
import type { StartupExecResult } from '@shared/startup'
import { overOwnFiles } from '../git/own-files'
import { afterRunningFetch } from '../remotes/fetch-turn'
import { type LoginFor, withRemoteLogin } from '../remotes/remote-login'
import { bringingSubmodules } from '../remotes/update-submodules'

/** A checkout or merge writes the files of the worktree, which takes minutes in a large repository or on a busy disk. */
const TIME_LIMITS_MS: Record<string, number> = { checkout: 10 * 60_000, merge: 10 * 60_000, push: 10 * 60_000 }
const OTHER_TIME_LIMIT_MS = 30_000

/** git runs a program for these options, also abbreviated. A branch name or address from a tracker could be one. */
const PROGRAM_OPTION = /^--(upl|rece|e)/

interface ExecOptions {
  /** Milliseconds that a fetch waits for the server's answer. */
  answerWithin?: number
  signal?: AbortSignal
}

/** Runs one of the few git commands that pages may ask for. Refusals and failures are answers, not errors. */
export async function execStartupCommand(
  cwd: string,
  program: string,
  args: string[],
  loginFor: LoginFor,
  { answerWithin = ANSWER_LIMIT_MS, signal }: ExecOptions = {},
): Promise<StartupExecResult> {
  const [subcommand = ''] = args
  const run = (env: NodeJS.ProcessEnv, limits: object) => git(cwd, args, { env, signal, ...limits })
  const timeout = TIME_LIMITS_MS[subcommand] ?? OTHER_TIME_LIMIT_MS
  const execute = () => {
    switch (subcommand) {
      case 'fetch':
        return afterRunningFetch({ directory: cwd, remote: args.slice(1).join(' '), signal }, () =>
          withRemoteLogin({ directory: cwd, loginFor, answerWithin }, (env, answerWithin) =>
            run(env, { answerWithin }),
          ),
        )
      case 'push':
        return withRemoteLogin({ directory: cwd, loginFor }, (env) => run(env, { timeout }))
      case 'checkout':
      case 'merge':
        return bringingSubmodules(cwd, loginFor, () => overOwnFiles(cwd, () => run(process.env, { timeout })))
      default:
        return run(process.env, { timeout })
    }
  }
  try {
    assertAllowedCommand(program, args)
    const option = args.find((argument) => PROGRAM_OPTION.test(argument))
    if (option) throw new IpcValidationError(`Git option not allowed: ${option}`)
    const { stdout, stderr } = await execute()
    return { stdout, stderr, exitCode: 0 }
  } catch (error) {
    if (error instanceof GitError) {
      const { code, ...output } = error.result
      return { ...output, exitCode: code }
    }
    const failure = { stdout: '', stderr: errorMessageOf(error), exitCode: 1 }
    return error instanceof GitStoppedError ? { ...failure, hasTimedOut: true } : failure
  }
}
