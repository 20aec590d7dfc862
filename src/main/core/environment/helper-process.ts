import { type ChildProcess, spawn } from 'node:child_process'

/**
 * Runs this source in a small Node process, which can load only Node's own modules. It starts with the first request, and
 * again with the next one after it has ended.
 */
export function createHelperProcess<Answer>(source: string, environment?: NodeJS.ProcessEnv) {
  const waiting = new Map<number, { resolve(answer: Answer): void; reject(error: Error): void }>()
  let running: ChildProcess | undefined
  let lastId = 0

  function start(): ChildProcess {
    // Its heap is so small that V8's background threads would cost more processor time than they save.
    const child = spawn(process.execPath, ['--single-threaded', '-e', source], {
      stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
      serialization: 'advanced',
      env: { ...process.env, ...environment },
      // Ctrl+C in a terminal would end it before the program itself has ended.
      detached: process.platform !== 'win32',
      windowsHide: true,
    })
    child.unref()
    child.on('message', ({ id, ...answer }: Answer & { id: number }) => {
      waiting.get(id)?.resolve(answer as Answer)
      waiting.delete(id)
      // It must not keep this process alive.
      if (waiting.size === 0) child.channel?.unref()
    })
    const fail = (error: Error) => {
      // "exit" follows "error"; by then the pending requests belong to a new helper process.
      if (running !== child) return
      running = undefined
      for (const { reject } of waiting.values()) reject(error)
      waiting.clear()
    }
    child.on('error', fail)
    child.on('exit', () => fail(new Error('A helper process of Ivra has ended')))
    return child
  }

  return {
    ask(request: object) {
      const id = ++lastId
      const answer = new Promise<Answer>((resolve, reject) => {
        running ??= start()
        waiting.set(id, { resolve, reject })
        running.channel?.ref()
        running.send({ id, ...request })
      })
      const cancel = () => waiting.has(id) && running?.send({ id, isCancelled: true })
      return { answer, cancel }
    },
  }
}
