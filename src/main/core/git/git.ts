import { existsSync } from 'node:fs'
import { runProgram } from '../environment/run-program'

export interface GitResult {
  code: number
  stdout: string
  stderr: string
}

interface GitOptions {
  env?: NodeJS.ProcessEnv
  /** Exit codes that are answers, not failures. */
  allow?: number[]
  /** Text for git's standard input. */
  input?: string
  /** Milliseconds after which git is ended, and the command fails. */
  timeout?: number
}

export class GitError extends Error {
  override readonly name = 'GitError'
  readonly result: GitResult

  constructor(result: GitResult) {
    // git prints some failures to standard output.
    const explanation = result.stderr.trim() || result.stdout.trim()
    // Addresses may hold a login.
    super(explanation.replace(/(:\/\/)[^/@\s]+@/g, '$1') || `git failed with exit code ${result.code}`)
    this.result = result
  }
}

/**
 * A server may accept a connection and never answer. git's HTTP helper would wait for ever, even after git is killed,
 * so it is told to give up after a minute without data.
 */
const PATIENCE = { GIT_HTTP_LOW_SPEED_LIMIT: '1', GIT_HTTP_LOW_SPEED_TIME: '60' }

/** Runs git in a directory; it never waits for somebody to type. */
export async function git(directory: string, args: string[], options: GitOptions = {}): Promise<GitResult> {
  const { env = process.env, allow = [0], input, timeout = 0 } = options
  const { stdout, stderr, error } = await runProgram({
    program: 'git',
    args,
    options: {
      cwd: directory,
      env: { ...PATIENCE, ...env, GIT_TERMINAL_PROMPT: '0' },
      maxBuffer: Infinity,
      timeout,
      windowsHide: true,
    },
    input,
  })
  // git could not be started. The system blames git for a missing folder, too.
  if (typeof error?.code === 'string') {
    const message = existsSync(directory) ? error.message : `There is no folder ${directory}`
    throw Object.assign(new Error(message), { code: error.code })
  }
  if (error?.killed) throw new Error(`git did not finish within ${timeout / 1000} seconds`)

  const result = { code: error ? (error.code ?? 1) : 0, stdout, stderr }
  if (!allow.includes(result.code)) throw new GitError(result)
  return result
}
