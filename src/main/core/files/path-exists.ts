import { realpath } from 'node:fs/promises'
import { setTimeout } from 'node:timers/promises'
import { lookUpPath } from '../environment/run-program'
import { atMost } from '../waiting'

const PATIENCE_MS = 1000
const RETRY_MS = 1000

/** The error codes of a network disk that has lost its server. Some systems have no name for a stale handle. */
const DISCONNECTED = /^(EIO|ENOTCONN|ETIMEDOUT|EHOST|ENET|ESTALE|Unknown system error)/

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
    const answer = await lookUpPath(path).catch(() => undefined)
    if (answer && !DISCONNECTED.test(String(answer.error?.code))) return !answer.error
    await setTimeout(RETRY_MS, undefined, { ref: false })
  }
}
