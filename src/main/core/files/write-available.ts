import { writeSync } from 'node:fs'

const MAX_BYTES_AT_ONCE = 64 * 1024

/**
 * Removes from `waiting` what a terminal or pipe takes at once, and returns its length. When nobody can read from the other
 * end any more, it removes everything. The descriptor must be non-blocking.
 */
export function writeAvailable(fd: number, waiting: Buffer[]): number {
  let written = 0
  try {
    for (let next = waiting[0]; next && written < MAX_BYTES_AT_ONCE; next = waiting[0]) {
      const length = writeSync(fd, next)
      written += length
      if (length < next.length) waiting[0] = next.subarray(length)
      else waiting.shift()
    }
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EAGAIN') waiting.length = 0
  }
  return written
}
