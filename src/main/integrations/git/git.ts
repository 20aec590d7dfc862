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
export function git(directory: string, args: string[], options: GitOptions = {}): Promise<GitResult> {
  const { env = process.env, allow = [0] } = options
  return new Promise((resolve, reject) => {
    const settings = {
      cwd: directory,
      env: { ...env, GIT_TERMINAL_PROMPT: '0' },
      maxBuffer: Infinity,
      windowsHide: true,
    }
    const child = execFile('git', args, settings, (error, stdout, stderr) => {
      if (typeof error?.code === 'string') return reject(error) // git could not be started.
      const result = { code: error ? Number(error.code ?? 1) : 0, stdout, stderr }
      if (allow.includes(result.code)) resolve(result)
      else reject(new GitError(result))
    })
    child.stdin?.end()
  })
}
