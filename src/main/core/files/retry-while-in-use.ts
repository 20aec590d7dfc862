import { setTimeout as sleep } from 'node:timers/promises'

/** Blocks this thread for at most a fifth of a second in all. */
const BRIEF_WAITS_MS = [10, 20, 40, 60, 70]
const WAITS_MS = [50, 100, 200, 400, 800, 1600]

/** A folder is not empty while another program has a deleted file in it open. */
const IN_USE = ['EPERM', 'EACCES', 'EBUSY', 'ENOTEMPTY']

/**
 * Windows refuses to rename or delete what another program has open, and virus scanners open every new file for a moment.
 * Elsewhere the same errors mean that the user lacks a right, which no retry would change. The `maxRetries` of Node's `rm`
 * count anew in every folder: one open file in a subfolder would take minutes.
 */
export async function retryWhileInUse<T>(work: () => Promise<T>, platform = process.platform): Promise<T> {
  for (const wait of WAITS_MS) {
    try {
      return await work()
    } catch (error) {
      if (!isInUse(error, platform)) throw error
    }
    await sleep(wait)
  }
  return work()
}

/** Like `retryWhileInUse`, for the small files that are written synchronously. */
export function retryBriefly<T>(work: () => T, platform = process.platform): T {
  for (const wait of BRIEF_WAITS_MS) {
    try {
      return work()
    } catch (error) {
      if (!isInUse(error, platform)) throw error
    }
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, wait)
  }
  return work()
}

function isInUse(error: unknown, platform: NodeJS.Platform): boolean {
  return platform === 'win32' && IN_USE.includes((error as NodeJS.ErrnoException).code ?? '')
}
