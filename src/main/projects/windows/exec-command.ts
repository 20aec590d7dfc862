import { runProgram } from '@main/core/environment/run-program'
import { assertAllowedCommand, IpcValidationError } from '@main/core/validation/call-arguments'
import { errorMessageOf } from '@shared/error-message'
import type { StartupExecResult } from '@shared/startup'
import { overOwnFiles } from '../git/own-files'
import { type LoginFor, withRemoteLogin } from '../remotes/remote-login'
import { bringingSubmodules } from '../remotes/update-submodules'

const TIME_LIMIT_MS = 30_000
/** These write the files of the worktree, which takes minutes in a large repository or on a busy disk. */
const WRITING_SUBCOMMANDS = ['checkout', 'merge']
const WRITING_TIME_LIMIT_MS = 10 * 60_000

/** git's HTTP helper outlives git, and would wait for a silent server for ever. */
const STALLED_TRANSFER = { GIT_HTTP_LOW_SPEED_LIMIT: '1', GIT_HTTP_LOW_SPEED_TIME: `${TIME_LIMIT_MS / 1000}` }

/** git runs a program for these options, also abbreviated. A branch name or address from a tracker could be one. */
const PROGRAM_OPTION = /^--(upl|rece|e)/

/** Runs one of the few git commands that pages may ask for. Refusals and failures are answers, not errors. */
export async function execStartupCommand(
  cwd: string,
  program: string,
  args: string[],
  loginFor: LoginFor,
  timeLimit = WRITING_SUBCOMMANDS.includes(args[0] ?? '') ? WRITING_TIME_LIMIT_MS : TIME_LIMIT_MS,
): Promise<StartupExecResult> {
  try {
    assertAllowedCommand(program, args)
    const option = args.find((argument) => PROGRAM_OPTION.test(argument))
    if (option) throw new IpcValidationError(`Git option not allowed: ${option}`)
  } catch (error) {
    if (error instanceof IpcValidationError) return { stdout: '', stderr: error.message, exitCode: 1 }
    throw error
  }
  const run = (env: NodeJS.ProcessEnv, timeout = timeLimit) => runUnattended({ cwd, program, args, env, timeout })
  const [subcommand = ''] = args
  try {
    if (['fetch', 'push'].includes(subcommand)) {
      return await withRemoteLogin({ directory: cwd, loginFor, timeout: timeLimit }, run)
    }
    if (!WRITING_SUBCOMMANDS.includes(subcommand)) return await run(process.env)
    return await bringingSubmodules(cwd, loginFor, () => overOwnFiles(cwd, () => run(process.env)))
  } catch (error) {
    return error instanceof CommandFailure ? error.result : { stdout: '', stderr: errorMessageOf(error), exitCode: 1 }
  }
}

class CommandFailure extends Error {
  readonly result: StartupExecResult

  constructor(result: StartupExecResult) {
    super(result.stderr)
    this.result = result
  }
}

interface Run {
  cwd: string
  program: string
  args: string[]
  env: NodeJS.ProcessEnv
  timeout: number
}

async function runUnattended({ cwd, program, args, timeout, ...run }: Run) {
  // Pages match git's English messages, and nobody is there to type a password.
  const env = { ...STALLED_TRANSFER, ...run.env, LC_ALL: 'C', GIT_TERMINAL_PROMPT: '0' }
  const options = { cwd, env, timeout, maxBuffer: Infinity }
  const { stdout, stderr, error } = await runProgram({ program, args, options })
  if (error?.killed) {
    const reason = `git ${args[0]} did not finish within ${Math.ceil(timeout / 1000)} seconds`
    const explained = [stderr.trim(), reason].filter(Boolean).join('\n')
    throw new CommandFailure({ stdout, stderr: explained, exitCode: 1, hasTimedOut: true })
  }
  if (error) throw new CommandFailure({ stdout, stderr, exitCode: typeof error.code === 'number' ? error.code : 1 })
  return { stdout, stderr, exitCode: 0 }
}
