import { closeSync, constants, openSync, readSync } from 'node:fs'
import type { ReadStream } from 'node:tty'
import type { IPty } from '@lydell/node-pty'
import { runProgram } from '@main/core/environment/run-program'
import { writeAvailable } from '@main/core/files/write-available'
import { logger } from '@main/core/logging/logger'

const MAX_WAITING_BYTES = 64 * 1024 * 1024
const MAX_RETRY_DELAY_MS = 100
/** Linux processes 4 KB for a program that does not read, and holds 11 KB more. macOS holds 1 KB. */
const MAX_UNREAD_BYTES = 16 * 1024
const MIN_BYTES_OF_FULL_TERMINAL = 1000
/** The keys that can interrupt, suspend and abort a program, and how `stty` shows that they do. */
const SIGNAL_KEYS = new Map([
  ['\x03', 'intr = ^C'],
  ['\x1a', 'susp = ^Z'],
  ['\x1c', 'quit = ^\\'],
])

/** What node-pty's type lacks. On Windows, only its own writing is used. */
type UnixPty = IPty & { _socket: ReadStream; fd: number; ptsName: string }

/**
 * What is typed and pasted waits here until the program's terminal takes it. node-pty would repeat a refused write without
 * end, and block the whole main process.
 */
export class TerminalInput {
  readonly #pty: UnixPty
  #waiting: Buffer[] = []
  /** Since the terminal was last known to hold no unread input. */
  #bytes = 0
  #isHeld = false
  #retry: NodeJS.Timeout | undefined
  #retryDelay = 1

  constructor(pty: IPty) {
    this.#pty = pty as UnixPty
  }

  write(text: string): void {
    if (process.platform === 'win32') return void this.#pty.write(text)
    const data = Buffer.from(text)
    const signal = SIGNAL_KEYS.get(text)
    const waitingBytes = this.#waiting.reduce((sum, { length }) => sum + length, 0)
    if (!signal && waitingBytes + data.length > MAX_WAITING_BYTES) {
      return void logger.warn('terminal', 'input', `Dropped ${data.length} bytes: the program reads no input`)
    }
    this.#waiting.push(data)
    this.#bytes += data.length
    this.#flush()
    if (signal && this.#bytes > MIN_BYTES_OF_FULL_TERMINAL && !this.#isHeld) void this.#bringForward(data, signal)
  }

  #flush(): void {
    clearTimeout(this.#retry)
    if (this.#isHeld) return
    // The descriptor's number may belong to another file by now.
    if (this.#pty._socket.destroyed) this.#waiting = []
    const written = writeAvailable(this.#pty.fd, this.#waiting)
    this.#retryDelay = written > 0 ? 1 : Math.min(this.#retryDelay * 2, MAX_RETRY_DELAY_MS)
    if (this.#waiting.length > 0) this.#retry = setTimeout(() => this.#flush(), this.#retryDelay)
  }

  /**
   * A full terminal does not even process the key for a signal. That key discards unread input anyway, so what is before it
   * can go. In raw mode, it is a byte like any other.
   */
  async #bringForward(key: Buffer, signal: string): Promise<void> {
    this.#isHeld = true
    const args = [process.platform === 'linux' ? '-F' : '-f', this.#pty.ptsName, '-a']
    const settings = runProgram({ program: 'stty', args, options: { timeout: 2000 } })
    const { stdout } = await settings.catch(() => ({ stdout: '' }))
    this.#isHeld = false
    if (/\sisig\b/.test(stdout) && stdout.includes(signal) && !this.#pty._socket.destroyed) {
      discardUnread(this.#pty.ptsName)
      // Removes nothing if the key has been written already.
      this.#waiting.splice(0, Math.max(0, this.#waiting.indexOf(key)))
      this.#bytes = 0
    }
    this.#flush()
  }
}

/** Reads what the program has not read, through the program's end of the terminal. */
function discardUnread(terminal: string): void {
  let fd: number | undefined
  try {
    fd = openSync(terminal, constants.O_RDONLY | constants.O_NONBLOCK | constants.O_NOCTTY)
    const buffer = Buffer.alloc(MAX_UNREAD_BYTES)
    // Each read gives one line. When the program has just ended, they give nothing without end.
    for (let reads = 0; reads < MAX_UNREAD_BYTES; reads++) readSync(fd, buffer)
  } catch {
    // Nothing is left to read.
  } finally {
    if (fd !== undefined) closeSync(fd)
  }
}
