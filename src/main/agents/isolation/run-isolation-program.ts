import { text } from 'node:stream/consumers'
import { type Ending, runProgram } from '@main/core/environment/run-program'
import { forThisSystem, SupervisedProcess } from '../processes/supervisor'

export interface ProgramOutput {
  stdout: string
  stderr: string
}

/** `sbx`, `devcontainer` or `docker` has failed. Unlike Node's error it omits the arguments. */
export class ProgramError extends Error {
  override readonly name = 'ProgramError'
  readonly output: ProgramOutput
  /** Absent when the program could not be started or ran out of time. */
  readonly exitCode: number | undefined

  constructor(message: string, output: ProgramOutput, exitCode?: number) {
    super(message)
    this.output = output
    this.exitCode = exitCode
  }
}

export interface RunOptions {
  timeout: number
  /** Added to this process's environment. */
  env?: NodeJS.ProcessEnv
  /** Blanked in the output and in errors. */
  secret?: string
  /** Text for the program's standard input. */
  input?: string
}

/** Runs a program that manages sandboxes or containers to its end. Throws a `ProgramError` when it fails. */
export async function runIsolationProgram(
  program: string,
  words: string[],
  { timeout, env, secret, input }: RunOptions,
): Promise<ProgramOutput> {
  const environment = { ...process.env, ...env }
  const { command, args, options } = forThisSystem({ command: program, args: words, options: { env: environment } })
  const { error, stdout, stderr } = await runProgram({
    program: command,
    args,
    input,
    options: { ...options, timeout, maxBuffer: 64 * 1024 * 1024, windowsHide: true },
  })
  const output = { stdout: withoutSecret(stdout, secret), stderr: withoutSecret(stderr, secret) }
  return checkEnding(program, words, output, error)
}

/** Like `runIsolationProgram`, for long work that must end with Ivra. */
export async function superviseIsolationProgram(
  program: string,
  words: string[],
  { timeout, env }: Pick<RunOptions, 'timeout' | 'env'>,
): Promise<ProgramOutput> {
  const child = new SupervisedProcess(program, words, { env: { ...process.env, ...env } })
  let error: Ending['error']
  child.on('error', (failure: NodeJS.ErrnoException) => (error = failure))
  child.stdin.end()
  const timer = setTimeout(() => void child.terminate(), timeout)
  const [stdout, stderr] = await Promise.all([text(child.stdout), text(child.stderr)])
  clearTimeout(timer)
  if (child.exitCode !== 0) error ??= { message: '', code: child.exitCode, killed: child.killed }
  return checkEnding(program, words, { stdout, stderr }, error)
}

function checkEnding(program: string, words: string[], output: ProgramOutput, error: Ending['error']): ProgramOutput {
  if (!error) return output

  if (error.code === 'ENOENT') throw new ProgramError(`${program} CLI not found`, output)
  if (typeof error.code === 'string') throw new ProgramError(`${program} failed: ${error.code}`, output)
  if (error.killed) throw new ProgramError(`${program} ${words[0]} timed out`, output)
  const exitCode = error.code ?? 1
  const explanation = output.stderr.trim() || output.stdout.trim()
  throw new ProgramError(explanation || `${program} ${words[0]} exited with code ${exitCode}`, output, exitCode)
}

export function withoutSecret(text: string, secret: string | undefined): string {
  return secret ? text.replaceAll(secret, '***') : text
}

export const succeeds = (work: Promise<unknown>) =>
  work.then(
    () => true,
    () => false,
  )
