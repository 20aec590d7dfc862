import { execFile } from 'node:child_process'

export type CodexLogin = 'none' | 'chatgpt' | 'apikey'

/** How Codex is signed in. It prints that among its warnings, and fails when it is not signed in. */
export function readCodexLogin(codexPath: string, timeLimit = 2000): Promise<CodexLogin> {
  // On Windows the program may be a script, which only Node can start.
  const [program, ...script] = /\.m?js$/i.test(codexPath) ? [process.execPath, codexPath] : [codexPath]
  return new Promise((resolve) => {
    const options = { timeout: timeLimit, windowsHide: true }
    execFile(program as string, [...script, 'login', 'status'], options, (error, stdout, stderr) => {
      const answer = error ? '' : stdout + stderr
      if (/API key/i.test(answer)) resolve('apikey')
      else resolve(/logged in/i.test(answer) ? 'chatgpt' : 'none')
    })
  })
}
