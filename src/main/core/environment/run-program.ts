import type { ExecFileOptions } from 'node:child_process'
import { isAbsolute, join } from 'node:path'
import { createHelperProcess } from './helper-process'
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

const starter = createHelperProcess<Ending>(starterSource)

/** Like `execFile`, without holding this process up. */
export async function runProgram({ signal, ...start }: Start): Promise<Ending> {
  signal?.throwIfAborted()
  // The helper's own environment is stale: PATH is repaired after it has started.
  const env = { ...(start.options.env ?? process.env) }
  const places = placesOf(start.program, env)
  const { answer, cancel } = starter.ask({ ...start, places, options: { ...start.options, env } })
  signal?.addEventListener('abort', cancel)
  try {
    return await answer
  } finally {
    signal?.removeEventListener('abort', cancel)
  }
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
