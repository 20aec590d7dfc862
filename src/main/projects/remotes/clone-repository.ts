import { type ChildProcess, spawn } from 'node:child_process'
import { environmentFor } from '@main/core/git/git'
import { withGitAuth } from '@main/integrations'
import { errorMessageOf } from '@shared/error-message'
import type { LoginFor } from './remote-login'

export interface CloneResult {
  success: boolean
  error?: string
}

const CANCELLED: CloneResult = { success: false, error: 'The clone was cancelled' }
const hasProcessGroups = process.platform !== 'win32'

interface CloneNeeds {
  loginFor: LoginFor
  /** Called with each line that git prints. */
  onLine(line: string): void
  /** Stops the clone; git then removes what it has written. */
  signal: AbortSignal
}

/** Clones with the stored account of the server, if there is one. Every failure is in the answer. */
export async function cloneRepository(url: string, destination: string, needs: CloneNeeds): Promise<CloneResult> {
  try {
    const login = await needs.loginFor(url)
    const clone = async (env: NodeJS.ProcessEnv) =>
      runClone(url, destination, await environmentFor(process.cwd(), ['clone'], env), needs)
    return await (login ? withGitAuth(login, clone) : clone(process.env))
  } catch (error) {
    return { success: false, error: errorMessageOf(error) }
  }
}

function runClone(
  url: string,
  destination: string,
  env: NodeJS.ProcessEnv,
  { onLine, signal }: CloneNeeds,
): Promise<CloneResult> {
  return new Promise((resolve, reject) => {
    if (signal.aborted) return resolve(CANCELLED)
    const child = spawn('git', ['clone', '--progress', '--', url, destination], {
      env: { ...env, GIT_TERMINAL_PROMPT: '0' },
      stdio: ['ignore', 'pipe', 'pipe'],
      windowsHide: true,
      detached: hasProcessGroups,
    })
    const cancel = () => stopAll(child)
    signal.addEventListener('abort', cancel)
    // Otherwise a clone from a server that does not answer would outlive the application.
    process.once('exit', cancel)
    let last = ''
    let pending = ''
    let failure: Error | undefined
    const report = (text: string) => {
      const line = text.trim()
      if (!line) return
      last = line
      onLine(line)
    }
    child.stdout.setEncoding('utf8').on('data', report)
    child.stderr.setEncoding('utf8').on('data', (text: string) => {
      // git draws its progress over and over on one line.
      const lines = (pending + text).split(/[\r\n]+/)
      pending = lines.pop() ?? ''
      lines.forEach(report)
    })
    child.on('error', (error) => {
      failure = error
    })
    child.on('close', (code) => {
      signal.removeEventListener('abort', cancel)
      process.off('exit', cancel)
      if (failure) return reject(failure)
      if (signal.aborted) return resolve(CANCELLED)
      report(pending)
      resolve(code === 0 ? { success: true } : { success: false, error: last || 'git clone failed' })
    })
  })
}

/** git leaves the connection to another program, which may wait for the server for ever. */
function stopAll(child: ChildProcess): void {
  try {
    if (hasProcessGroups && child.pid) process.kill(-child.pid)
    else child.kill()
  } catch {
    // It has just ended by itself.
  }
}
