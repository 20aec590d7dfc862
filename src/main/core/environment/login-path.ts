import { spawn } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { userInfo } from 'node:os'
import { mergePaths } from './merge-paths'

type Machine = Pick<NodeJS.Process, 'platform' | 'env'>

/**
 * Desktops start applications with a bare PATH, so the user's login shell is asked for the one that their terminal has,
 * and for their editors. After any failure, all stay as they are.
 */
export async function repairLoginPath({ platform, env }: Machine, timeLimitMs: number): Promise<void> {
  if (platform === 'win32') return
  const login = await askLoginShell(env, timeLimitMs).catch(() => undefined)
  // Entries that only this process has may come from the terminal it was started in.
  if (login?.path) env.PATH = mergePaths(platform, login.path, env.PATH)
  if (login?.editor) env.EDITOR ??= login.editor
  if (login?.visual) env.VISUAL ??= login.visual
}

/** Enough for the longest PATH; a shell that prints without end must not fill the memory. */
const MAX_OUTPUT = 1_000_000

interface LoginEnvironment {
  path?: string
  editor?: string
  /** git prefers it to `editor`; other programs know only that one. */
  visual?: string
}

async function askLoginShell(env: NodeJS.ProcessEnv, timeLimit: number): Promise<LoginEnvironment | undefined> {
  const program = env.SHELL || userInfo().shell
  if (!program) return undefined

  // Start-up files print greetings and window titles, and a title may show the command itself.
  const marker = `ivra-${randomUUID()}`
  const answer = new RegExp(`${marker}\n(.*)\n(.*)\n(.*)\n${marker}\n`)
  // Shells differ in how they expand variables, and some exit at the first that is not set. Without a second command, zsh
  // would be replaced by the first one and skip its logout files.
  const question = `/bin/sh -c 'printf "%s\\n" ${marker} "$PATH" "$EDITOR" "$VISUAL" ${marker}'; echo`
  const shell = spawn(program, ['-ilc', question], {
    // In a session of its own the shell can neither read from the terminal Ivra was started in nor take it over.
    detached: true,
    stdio: ['ignore', 'pipe', 'ignore'],
    // Oh My Zsh would update itself, only to be killed half-way, or start tmux.
    env: { ...env, DISABLE_AUTO_UPDATE: 'true', ZSH_TMUX_AUTOSTART: 'false' },
  })
  const signalGroup = (signal: NodeJS.Signals) => {
    try {
      if (shell.pid) process.kill(-shell.pid, signal)
    } catch {
      // The process group has ended.
    }
  }

  return new Promise((resolve, reject) => {
    let output = ''
    let login: LoginEnvironment | undefined
    let exited = false
    const finish = () => {
      clearTimeout(timer)
      shell.stdout.destroy()
      resolve(login)
    }
    const timer = setTimeout(() => {
      if (!exited) signalGroup('SIGKILL')
      finish()
    }, timeLimit)

    shell.stdout.setEncoding('utf8').on('data', (text: string) => {
      if (login) return
      output = (output + text).slice(-MAX_OUTPUT)
      const [isAnswered, path, editor, visual] = answer.exec(output) ?? []
      if (!isAnswered) return
      login = { path, editor, visual }
      if (exited) finish()
      // The shell may still be busy with its logout files; it keeps the rest of its time for them.
      else resolve(login)
    })
    shell.on('exit', () => {
      exited = true
      // Ends the programs that the start-up files have left running, with the signal of a closed terminal.
      signalGroup('SIGHUP')
      if (login) finish()
    })
    shell.on('close', finish)
    shell.on('error', (error) => {
      clearTimeout(timer)
      reject(error)
    })
  })
}
