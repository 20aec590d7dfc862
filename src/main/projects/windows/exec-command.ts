import { runProgram } from '@main/core/environment/run-program'
import { assertAllowedCommand, IpcValidationError } from '@main/core/validation/call-arguments'
import { errorMessageOf } from '@shared/error-message'
import type { StartupExecResult } from '@shared/startup'
import { type LoginFor, withRemoteLogin } from '../worktrees/remote-login'

const TIME_LIMIT_MS = 30_000

/** Branch names and addresses come from trackers; as one of these options, also shortened, they would run a program. */
const PROGRAM_OPTION = /^--(upl|rece|e)/

/** Runs one of the few git commands that pages may ask for. Refusals and failures are answers, not errors. */
export async function execStartupCommand(
  cwd: string,
  program: string,
  args: string[],
  loginFor: LoginFor,
): Promise<StartupExecResult> {
  try {
    assertAllowedCommand(program, args)
    const option = args.find((argument) => PROGRAM_OPTION.test(argument))
    if (option) throw new IpcValidationError(`Git option not allowed: ${option}`)
  } catch (error) {
    if (error instanceof IpcValidationError) return { stdout: '', stderr: error.message, exitCode: 1 }
    throw error
  }
  const run = (env: NodeJS.ProcessEnv) => runUnattended(cwd, program, args, env)
  const talksToRemote = args[0] === 'fetch' || args[0] === 'push'
  try {
    return await (talksToRemote ? withRemoteLogin({ directory: cwd, loginFor }, run) : run(process.env))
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

async function runUnattended(cwd: string, program: string, args: string[], environment: NodeJS.ProcessEnv) {
  // Pages match git's English messages, and nobody is there to type a password.
  const env = { ...environment, LC_ALL: 'C', GIT_TERMINAL_PROMPT: '0' }
  const options = { cwd, env, timeout: TIME_LIMIT_MS, maxBuffer: Infinity }
  const { stdout, stderr, error } = await runProgram({ program, args, options })
  if (error) throw new CommandFailure({ stdout, stderr, exitCode: typeof error.code === 'number' ? error.code : 1 })
  return { stdout, stderr, exitCode: 0 }
}
