import { execFile } from 'node:child_process'

export interface GitResult {
  code: number
  stdout: string
  stderr: string
}

interface GitOptions {
  env?: NodeJS.ProcessEnv
  /** Exit codes that are answers, not failures. */
  allow?: number[]
  /** What git reads from its standard input. */
  input?: string
  /** Milliseconds after which git is ended, and the command fails. */
  timeout?: number
}

export class GitError extends Error {
  override readonly name = 'GitError'
  readonly result: GitResult

  constructor(result: GitResult) {
    // Addresses may hold a login.
    super(result.stderr.trim().replace(/(:\/\/)[^/@\s]+@/g, '$1') || `git failed with exit code ${result.code}`)
    this.result = result
  }
}

/** Runs git in a directory; it never waits for somebody to type. */
export async function git(directory: string, args: string[], options: GitOptions = {}): Promise<GitResult> {
  const { env = process.env, allow = [0], input, timeout = 0 } = options
  await nextStart()
  return new Promise((resolve, reject) => {
    const settings = {
      cwd: directory,
      env: { ...env, GIT_TERMINAL_PROMPT: '0' },
      maxBuffer: Infinity,
      timeout,
      windowsHide: true,
    }
    const child = execFile('git', args, settings, (error, stdout, stderr) => {
      if (typeof error?.code === 'string') return reject(error) // git could not be started.
      if (error?.killed) return reject(new Error(`git did not finish within ${timeout / 1000} seconds`))
      const result = { code: error ? Number(error.code ?? 1) : 0, stdout, stderr }
      if (allow.includes(result.code)) resolve(result)
      else reject(new GitError(result))
    })
    child.stdin?.on('error', () => {}) // git may end before it has read everything; its exit code tells why.
    child.stdin?.end(input)
  })
}

let lastStart = Promise.resolve()

/**
 * Starting a program holds this thread up for milliseconds, and for tens of them in a large process. So only one starts
 * in each turn of the event loop, or a project with many worktrees would freeze the windows.
 */
function nextStart(): Promise<void> {
  lastStart = lastStart.then(() => new Promise((resolve) => setImmediate(resolve)))
  return lastStart
}
