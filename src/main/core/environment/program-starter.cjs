// @ts-check
// Spawning blocks the calling thread until the child runs: tens of milliseconds for a large parent, and longer under
// load, which would freeze every window. So this small process spawns instead. "node -e" runs this text as it stands, so
// it can load only Node's own modules. It outlives the main process until its last child has exited, so that timeouts
// still apply.
const { execFile, spawn } = require('node:child_process')
const { accessSync, constants, statSync } = require('node:fs')

/**
 * @typedef {import('node:child_process').ChildProcess} ChildProcess
 * @typedef {(error: any, stdout?: string, stderr?: string) => void} Answer
 */

// Replaces this text in the list of processes, where an agent's "pkill -f server" would find it.
process.title = 'spawner'

const hasProcessGroups = process.platform !== 'win32'

/** @param {string} path */
const isProgram = (path) => {
  try {
    accessSync(path, constants.X_OK)
    return statSync(path).isFile()
  } catch {
    return false
  }
}

// A process that the program has left running, such as a server started by a git hook, may keep its output open.
/** @type {(child: any, ending: unknown[], before?: number) => void} */
const closeWhenRead = (child, ending, before) => {
  setTimeout(() => {
    // Only after an immediate is it sure that everything waiting was read.
    setImmediate(() => {
      const read = child.stdout.bytesRead + child.stderr.bytesRead
      if (read === before) child.emit('close', ...ending)
      else closeWhenRead(child, ending, read)
    })
  }, 250)
}

// Like execFile, which cannot start a process group.
/** @type {(program: string, args: string[], options: any, answer: Answer) => ChildProcess} */
const startGroup = (program, args, options, answer) => {
  const child = spawn(program, args, { ...options, detached: hasProcessGroups })
  const output = { stdout: '', stderr: '' }
  for (const name of /** @type {const} */ (['stdout', 'stderr'])) {
    child[name].setEncoding('utf8')
    // V8 ends this process for a string above 512 MB. The end of the output tells how the program has fared.
    child[name].on('data', (text) => (output[name] = (output[name] + text).slice(-options.maxBuffer)))
  }
  child.on('error', answer)
  child.once('close', (code) => {
    const error = code === 0 ? null : { message: `${program} has failed`, code, killed: child.killed }
    answer(error, output.stdout, output.stderr)
  })
  return child
}

/** @type {Map<number, ChildProcess>} */
const running = new Map()
/** @type {Set<ChildProcess>} */
const transfers = new Set()

/** @param {ChildProcess} [child] */
const end = (child) => {
  child?.kill()
  // ssh or a login helper that waits for the user's password would outlive git, with its window.
  if (!child?.pid || !hasProcessGroups || !transfers.has(child)) return
  try {
    process.kill(-child.pid)
  } catch {}
}

process.on('disconnect', () => transfers.forEach(end))
process.on('message', (/** @type {any} */ order) => {
  const { id, program: name, places, args, options, input, answerWithin, answerPattern = /^/, isCancelled } = order
  if (isCancelled) return end(running.get(id))
  /** @type {NodeJS.Timeout | undefined} */
  let silence
  /** @type {Answer} */
  const answer = (error, stdout = '', stderr = '') => {
    clearTimeout(silence)
    const child = running.get(id)
    if (child) transfers.delete(child)
    running.delete(id)
    const { message, code, killed } = error ?? {}
    if (!process.connected) return
    // Half of an output is of no use, and other programs' answers would wait until it is sent.
    if (code === 'ERR_CHILD_PROCESS_STDIO_MAXBUFFER') stdout = ''
    process.send?.({ id, stdout, stderr, error: error ? { message, code, killed } : undefined })
  }
  const program = places ? places.find(isProgram) : name
  if (!program) return answer({ message: `spawn ${name} ENOENT`, code: 'ENOENT' })
  try {
    const child = (answerWithin ? startGroup : execFile)(program, args, options, answer)
    running.set(id, child)
    child.stdin?.on('error', () => {}) // It may end before it has read everything.
    child.stdin?.end(input)
    child.on('exit', (...ending) => closeWhenRead(child, ending))
    if (!answerWithin) return
    transfers.add(child)
    silence = setTimeout(end, answerWithin, child)
    for (const output of [child.stdout, child.stderr]) {
      output?.on('data', (text) => answerPattern.test(text) && clearTimeout(silence))
    }
  } catch (error) {
    answer(error)
  }
})
