import { mkdirSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { connect, createServer, type Socket } from 'node:net'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type Database from 'better-sqlite3'

/** The right to be the one process that works on a data directory. */
export interface InstanceLock {
  /** Command lines of later starts, those that came before the listener included. */
  onSecondStart(listener: (argv: string[]) => void): void
  /** From now on later starts wait until this process has ended, and then go on themselves. */
  beginEnding(): void
  release(): void
}

/** The time after which a later start gives up waiting for the running process. */
const ANSWER_LIMIT_MS = 10_000
const RETRY_MS = 50
/** Longer paths do not fit into the address of a socket. */
const MAX_SOCKET_PATH_LENGTH = 103
const MAX_COMMAND_LINE_LENGTH = 1024 * 1024

/**
 * Gives the lock, or undefined when another process holds it: that one has then got our command line. `folder` must be
 * private to the user, because whoever can open the socket in it can send command lines.
 */
export async function claimInstance(folder: string, argv: string[]): Promise<InstanceLock | undefined> {
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  let giveUpAt = Date.now() + ANSWER_LIMIT_MS
  for (;;) {
    const lock = takeLock(join(folder, 'instance.lock'))
    if (lock) return listen(folder, () => lock.close())

    const answer = await handOver(folder, argv)
    if (answer === 'taken') return undefined
    if (answer === 'ending') giveUpAt = Date.now() + ANSWER_LIMIT_MS
    else if (Date.now() > giveUpAt) {
      throw new Error(
        'The application is already running, but it does not answer. End its process, then start it again.',
      )
    }
    await sleep(RETRY_MS)
  }
}

/** When the running process has claimed the lock, in milliseconds since 1970; undefined when there is none. */
export function claimedAt(folder: string): number | undefined {
  return statSync(join(folder, 'instance.address'), { throwIfNoEntry: false })?.mtimeMs
}

/** The system frees the lock when the process ends, however it ends. */
function takeLock(file: string): Database.Database | undefined {
  // The browser's start waits for this, and `import` would first load Node's parser for CommonJS exports.
  const Sqlite: typeof Database = createRequire(import.meta.url)('better-sqlite3')
  // Of two that start at the same moment each may see the other's first step; waiting a little lets one through.
  const database = new Sqlite(file, { timeout: 100 })
  try {
    database.exec('BEGIN EXCLUSIVE')
    return database
  } catch (error) {
    database.close()
    if ((error as { code?: string }).code === 'SQLITE_BUSY') return undefined
    throw error
  }
}

function listen(folder: string, unlock: () => void): InstanceLock {
  const address = newAddress(folder)
  const addressFile = join(folder, 'instance.address')
  const waiting: string[][] = []
  let listener = (argv: string[]): void => void waiting.push(argv)
  let ending = false

  const server = createServer((socket) => {
    socket.on('error', () => {})
    readLine(socket).then((line) => {
      const argv = ending ? undefined : parseCommandLine(line)
      socket.end(ending ? 'ending\n' : argv ? 'taken\n' : 'refused\n')
      if (argv) listener(argv)
    })
  })
  // Without the socket, later starts say that nobody answers; the application itself works.
  server.on('error', () => {})
  // Not once the server listens: nobody would catch a failure there, for example because the disk is full.
  writeFileSync(addressFile, address, { mode: 0o600 })
  server.listen(address)
  server.unref()

  return {
    onSecondStart(next) {
      listener = next
      for (const argv of waiting.splice(0)) next(argv)
    },
    beginEnding() {
      ending = true
    },
    release() {
      server.close()
      rmSync(addressFile, { force: true })
      if (!address.startsWith(folder) && process.platform !== 'win32')
        rmSync(dirname(address), { recursive: true, force: true })
      unlock()
    },
  }
}

function newAddress(folder: string): string {
  if (process.platform === 'win32') return `\\\\.\\pipe\\${crypto.randomUUID()}`
  const path = join(folder, 'instance.sock')
  if (Buffer.byteLength(path) <= MAX_SOCKET_PATH_LENGTH) {
    // A process that was killed has left it behind.
    rmSync(path, { force: true })
    return path
  }
  return join(mkdtempSync(join(tmpdir(), 'instance-')), 'socket')
}

async function handOver(folder: string, argv: string[]): Promise<string | undefined> {
  try {
    const socket = connect(readFileSync(join(folder, 'instance.address'), 'utf8'))
    socket.setTimeout(ANSWER_LIMIT_MS, () => socket.destroy())
    socket.on('error', () => {})
    socket.write(`${JSON.stringify(argv)}\n`)
    return await readLine(socket)
  } catch {
    // The other process has only just started, or is about to be gone.
    return undefined
  }
}

function readLine(socket: Socket): Promise<string> {
  return new Promise((resolve) => {
    let text = ''
    socket.setEncoding('utf8')
    socket.on('data', (piece: string) => {
      text += piece
      const end = text.indexOf('\n')
      if (end >= 0) resolve(text.slice(0, end))
      else if (text.length > MAX_COMMAND_LINE_LENGTH) socket.destroy()
    })
    socket.on('close', () => resolve(''))
  })
}

function parseCommandLine(line: string): string[] | undefined {
  try {
    const argv: unknown = JSON.parse(line)
    return Array.isArray(argv) && argv.every((argument) => typeof argument === 'string') ? argv : undefined
  } catch {
    return undefined
  }
}
