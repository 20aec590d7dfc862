import { type ChildProcess, type ExecFileOptions, spawn } from 'node:child_process'
import { isAbsolute, join } from 'node:path'
import starterSource from './program-starter.cjs?raw'

interface Start {
  program: string
  args: string[]
  options: ExecFileOptions
  input?: string
  /**
   * Milliseconds after which the program is killed if it has printed no answer yet. It then also ends with Ivra, and the
   * programs that it has started end with it.
   */
  answerWithin?: number
  /** Tells an answer from other output, such as warnings. By default, any output is one. */
  answerPattern?: RegExp
  /** Kills the program. */
  signal?: AbortSignal
}

export interface Ending {
  stdout: string
  stderr: string
  /** The properties of `execFile`'s error; its code is a text when the program could not be started. */
  error?: { message: string; code?: number | string | null; killed?: boolean }
}

const waiting = new Map<number, { resolve(ending: Ending): void; reject(error: Error): void }>()
let starter: ChildProcess | undefined
let lastId = 0

/** Like `execFile`, without holding this process up. */
export async function runProgram({ signal, ...start }: Start): Promise<Ending> {
  signal?.throwIfAborted()
  const id = ++lastId
  const cancel = () => waiting.has(id) && starter?.send({ id, isCancelled: true })
  signal?.addEventListener('abort', cancel)
  try {
    // The helper's own environment is stale: PATH is repaired after it has started.
    const env = { ...(start.options.env ?? process.env) }
    return await order(id, { ...start, places: placesOf(start.program, env), options: { ...start.options, env } })
  } finally {
    signal?.removeEventListener('abort', cancel)
  }
}

/** Tells by an error whether a path exists. Never settles while its disk does not answer. */
export const lookUpPath = (path: string): Promise<Ending> => order(++lastId, { path })

function order(id: number, details: object): Promise<Ending> {
  return new Promise((resolve, reject) => {
    starter ??= startStarter()
    waiting.set(id, { resolve, reject })
    starter.channel?.ref()
    starter.send({ id, ...details })
  })
}

/**
 * The paths that a program's name can mean. Left to the system, it could also mean a file of the working directory, which may
 * be anybody's project: Windows looks there first, and PATH may have relative entries.
 */
export function placesOf(
  name: string,
  env: NodeJS.ProcessEnv,
  platform: NodeJS.Platform = process.platform,
): string[] | undefined {
  if (/[\\/]/.test(name)) return undefined
  const isWindows = platform === 'win32'
  // Without a shell, Windows starts no other kinds of files.
  const names = isWindows && !/\.(exe|com)$/i.test(name) ? [`${name}.com`, `${name}.exe`] : [name]
  const folders = (env.PATH ?? env.Path ?? '').split(isWindows ? ';' : ':').filter(isAbsolute)
  return folders.flatMap((folder) => names.map((file) => join(folder, file)))
}

function startStarter(): ChildProcess {
  // Its heap is so small that V8's background threads would cost more processor time than they save.
  const child = spawn(process.execPath, ['--single-threaded', '-e', starterSource], {
    stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
    serialization: 'advanced',
    // Each path on a disk that does not answer blocks one thread. Programs get an environment of their own.
    env: { ...process.env, UV_THREADPOOL_SIZE: '64' },
    // Ctrl+C in a terminal would end it before the program itself has ended.
    detached: process.platform !== 'win32',
    windowsHide: true,
  })
  child.unref()
  child.on('message', ({ id, ...ending }: Ending & { id: number }) => {
    waiting.get(id)?.resolve(ending)
    waiting.delete(id)
    // It must not keep this process alive.
    if (waiting.size === 0) child.channel?.unref()
  })
  const fail = (error: Error) => {
    // "exit" follows "error"; by then the pending requests belong to a new helper process.
    if (starter !== child) return
    starter = undefined
    for (const { reject } of waiting.values()) reject(error)
    waiting.clear()
  }
  child.on('error', fail)
  child.on('exit', () => fail(new Error('The process that starts programs has ended')))
  return child
}
