import { realpath } from 'node:fs/promises'
import { setTimeout } from 'node:timers/promises'
import { createHelperProcess } from '../environment/helper-process'
import { atMost } from '../waiting'
import lookupSource from './path-lookup.cjs?raw'

const PATIENCE_MS = 1000
const GRACE_MS = 100
const RETRY_MS = 1000

/** The error codes of a network disk that has lost its server. Some systems have no name for a stale handle. */
const DISCONNECTED = /^(EIO|ENOTCONN|ETIMEDOUT|EHOST|ENET|ESTALE|Unknown system error)/

/** Answers with the error's code if the path does not exist, and not at all while its disk does not answer. */
const lookups = createHelperProcess<{ code?: string }>(lookupSource, { UV_THREADPOOL_SIZE: '64' })

const pending = new Map<string, { since: number; answer: Promise<boolean> }>()

/**
 * Whether a path exists. Waits as long as its disk does not answer, as when a network disk has gone away. Ask this before
 * other file calls on a project: they would block the whole process for that time, or one of the four threads that Node
 * has for them, with which it could not even exit.
 */
export const pathExists = (path: string): Promise<boolean> => lookUp(path).answer

/** Like `pathExists`, but undefined once the disk has not answered for a second. */
export async function pathExistsNow(path: string): Promise<boolean | undefined> {
  const { since, answer } = lookUp(path)
  let exists: boolean | undefined
  const answered = answer.then((value) => {
    exists = value
  })
  await atMost(since + PATIENCE_MS - performance.now(), answered)
  if (exists === undefined) {
    // On a busy computer, the answer of a disk that works may be late too. Then this one is as late.
    await lookUp(process.execPath).answer
    await atMost(GRACE_MS, answered)
  }
  return exists
}

/** The real path. A path that does not exist, or whose disk does not answer, is given back as it is. */
export const realPathNow = async (path: string): Promise<string> =>
  (await pathExistsNow(path)) ? realpath(path).catch(() => path) : path

/** Whether a path that is looked up regularly has not been answered for a second. */
export function isSilent(path: string): boolean {
  const lookup = pending.get(path)
  return lookup !== undefined && performance.now() - lookup.since >= PATIENCE_MS
}

/** One lookup at a time for each path, because each unanswered one blocks a thread of the helper process. */
function lookUp(path: string) {
  const known = pending.get(path)
  if (known) return known
  const answer = ask(path).finally(() => pending.delete(path))
  const lookup = { since: performance.now(), answer }
  pending.set(path, lookup)
  return lookup
}

async function ask(path: string): Promise<boolean> {
  for (;;) {
    // It fails when the helper process was ended. The next attempt starts another.
    const answer = await lookups.ask({ path }).answer.catch(() => undefined)
    if (answer && !DISCONNECTED.test(String(answer.code))) return !answer.code
    await setTimeout(RETRY_MS, undefined, { ref: false })
  }
}
