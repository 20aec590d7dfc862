import { execFile } from 'node:child_process'
import { commandOf } from './find-program'

type CodexLogin = 'none' | 'chatgpt' | 'apikey'

const TIME_LIMIT_MS = 2000

/** Reads the way in which Codex is signed in. Codex prints it among its warnings, and fails without a sign-in. */
export function readCodexLogin(codexPath: string): Promise<CodexLogin> {
  return new Promise((resolve) => {
    const options = { timeout: TIME_LIMIT_MS, windowsHide: true }
    execFile(...commandOf(codexPath, ['login', 'status']), options, (error, stdout, stderr) => {
      const answer = error ? '' : stdout + stderr
      if (/API key/i.test(answer)) resolve('apikey')
      else resolve(/logged in/i.test(answer) ? 'chatgpt' : 'none')
    })
  })
}
