import { rm } from 'node:fs/promises'
import { setTimeout as sleep } from 'node:timers/promises'
import type { IPty } from '@lydell/node-pty'
import { CappedChunkBuffer, TERMINAL_BUFFER_MAX_CHARS } from '@shared/capped-chunk-buffer'
import { type AgentMark, endCommandsOf, endWithMainProcess, hangUpAgent } from '../processes/supervisor'
import { OutputCoalescer } from './output-coalescer'
import { parseOscSequences, type ShellInfo } from './prompt-markers'
import { readOutput } from './read-output'
import type { TerminalCommand } from './terminal-command'
import { TerminalInput } from './terminal-input'

export interface TerminalSize {
  cols: number
  rows: number
}

interface TerminalListener {
  onData(text: string): void
  onShellInfo(info: ShellInfo): void
}

/** The program is held up while its page is this far behind, so that a flood fills no queue and Ctrl+C acts soon. */
const PAUSE_ABOVE_CHARS = 1024 * 1024
const RESUME_BELOW_CHARS = 512 * 1024
const KILL_AFTER_MS = 2000
const SHELL_PROMPT = /[$%>#]\s*$/
const PROMPT_TIMEOUT_MS = 300

/** One program on a pseudo-terminal. */
export class TerminalProcess {
  /** Gives the exit code, after the last output. */
  readonly exited: Promise<number>
  readonly #pty: IPty
  readonly #input: TerminalInput
  readonly #mark: AgentMark | undefined
  readonly #history = new CappedChunkBuffer(TERMINAL_BUFFER_MAX_CHARS)
  readonly #coalescer: OutputCoalescer
  #state: 'running' | 'killed' | 'exited' = 'running'
  #pendingMarker = ''
  #expectsEcho = false
  #unacknowledged = 0
  #whilePaused: NodeJS.Timeout | undefined

  static async start(command: TerminalCommand, size: TerminalSize, listener: TerminalListener) {
    const { program, args, cwd, mark, temporaryFolder } = command
    const env = { ...command.env, ...mark?.env }
    const cleanUp = async () => temporaryFolder && rm(temporaryFolder, { recursive: true, force: true }).catch(() => {})
    try {
      const { spawn } = await import('@lydell/node-pty')
      const pty = spawn(program, args, { name: 'xterm-256color', ...size, cwd, env })
      return new TerminalProcess(pty, listener, command, cleanUp)
    } catch (error) {
      await cleanUp()
      throw error
    }
  }

  private constructor(
    pty: IPty,
    listener: TerminalListener,
    { mark, cwd, temporaryFolder }: TerminalCommand,
    cleanUp: () => Promise<unknown>,
  ) {
    this.#pty = pty
    this.#input = new TerminalInput(pty)
    this.#mark = mark
    this.#coalescer = new OutputCoalescer((text) => {
      this.#history.push(text)
      this.#unacknowledged += text.length
      if (this.#unacknowledged > PAUSE_ABOVE_CHARS) this.#pause()
      listener.onData(text)
    })
    readOutput(pty, (chunk) => {
      if (this.#state !== 'running') return
      const { text, infos, pending } = parseOscSequences(this.#pendingMarker + chunk)
      this.#pendingMarker = pending
      for (const info of infos) listener.onShellInfo(info)
      if (text) this.#coalescer.push(text)
      if (this.#expectsEcho) this.#coalescer.flush()
      this.#expectsEcho = false
    })
    const forget = endWithMainProcess(pty.pid, mark && { cwd, optionFolder: temporaryFolder })
    this.exited = new Promise((resolve) => {
      pty.onExit(({ exitCode }) => {
        this.#state = 'exited'
        this.#coalescer.flush()
        clearInterval(this.#whilePaused)
        forget()
        void cleanUp().then(() => resolve(exitCode))
      })
    })
  }

  get pid(): number {
    return this.#pty.pid
  }

  /** The output that follows is sent without waiting for more, so that typing feels immediate. */
  write(data: string): void {
    if (this.#state !== 'running') return
    this.#expectsEcho = true
    this.#input.write(data)
  }

  /** Types a line when the shell shows its prompt, and after 300 ms at the latest. */
  typeAtPrompt(line: string): void {
    const startedAt = Date.now()
    const timer = setInterval(() => {
      if (!SHELL_PROMPT.test(this.readOutput()) && Date.now() - startedAt < PROMPT_TIMEOUT_MS) return
      clearInterval(timer)
      this.write(line)
    }, 20)
  }

  resize({ cols, rows }: TerminalSize): void {
    try {
      if (this.#state === 'running') this.#pty.resize(cols, rows)
    } catch {
      // The program has closed its terminal, and its exit is on the way.
    }
  }

  /** The page has processed this many characters; `Infinity` for a page that starts afresh. */
  acknowledge(chars: number): void {
    this.#unacknowledged = Math.max(0, this.#unacknowledged - chars)
    if (this.#unacknowledged < RESUME_BELOW_CHARS) this.#resume()
  }

  /** The most recent output. Later deliveries continue it. */
  readOutput(): string {
    this.#coalescer.flush()
    return this.#history.read()
  }

  /** Hangs up as a closed terminal window does, and kills what is left of the process group after two seconds. */
  async kill(): Promise<void> {
    if (this.#state === 'running') {
      this.#state = 'killed'
      this.#coalescer.discard()
      this.#resume()
      if (process.platform === 'win32') this.#pty.kill()
      else {
        const agent = this.#mark ? await hangUpAgent(this.pid) : []
        await Promise.all([...agent, this.pid].map(endProcessGroup))
      }
      if (this.#mark) endCommandsOf(this.#mark)
    }
    await Promise.race([this.exited, sleep(KILL_AFTER_MS, undefined, { ref: false })])
  }

  #pause(): void {
    // Paused after its exit, the terminal would only report that exit later.
    if (this.#whilePaused || this.#state !== 'running' || !signal(this.pid, 0)) return
    this.#pty.pause()
    this.#whilePaused = setInterval(() => signal(this.pid, 0) || this.#resume(), 40)
  }

  #resume(): void {
    if (!this.#whilePaused) return
    clearInterval(this.#whilePaused)
    this.#whilePaused = undefined
    this.#pty.resume()
  }
}

async function endProcessGroup(leader: number): Promise<void> {
  // A process that was forked a moment ago has no group of its own yet.
  const send = (name: NodeJS.Signals | 0) => signal(-leader, name) || signal(leader, name)
  send('SIGHUP')
  const deadline = Date.now() + KILL_AFTER_MS
  while (send(0)) {
    if (Date.now() > deadline) return void send('SIGKILL')
    await sleep(20)
  }
}

/** False when there is no such process. */
function signal(pid: number, name: NodeJS.Signals | 0): boolean {
  try {
    return process.kill(pid, name)
  } catch {
    return false
  }
}
