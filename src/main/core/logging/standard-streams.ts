import type { WriteStream } from 'node:tty'
import { writeAvailable } from '../files/write-available'

/** What waits beyond this is dropped. */
const MAX_WAITING_BYTES = 1024 * 1024
const RETRY_DELAY_MS = 50
/** One every 10 ms. */
const MAX_REFUSALS_AT_EXIT = 50

/**
 * Lets what is printed wait until the terminal or pipe takes it. By itself, Node.js blocks the whole process at the next line
 * that it prints after the user has pressed Ctrl+S in the terminal.
 */
export function keepPrintingFromBlocking(): void {
  // On Windows, Node.js can print to a console in no other way.
  if (process.platform === 'win32') return
  for (const stream of [process.stdout, process.stderr]) {
    const { fd, _handle: handle } = stream as WriteStream & { fd: number; _handle?: { setBlocking(on: boolean): void } }
    // A file has none, and takes everything at once.
    if (!handle) continue
    handle.setBlocking(false)
    const waiting: Buffer[] = []
    let retry: NodeJS.Timeout | undefined
    const flush = () => {
      clearTimeout(retry)
      const written = writeAvailable(fd, waiting)
      if (waiting.length > 0) retry = setTimeout(flush, written > 0 ? 1 : RETRY_DELAY_MS).unref()
    }
    stream._write = (chunk, encoding, done) => {
      const waitingBytes = waiting.reduce((sum, { length }) => sum + length, 0)
      if (waitingBytes < MAX_WAITING_BYTES) waiting.push(Buffer.from(chunk, encoding))
      flush()
      done()
    }
    process.on('exit', () => {
      const clock = new Int32Array(new SharedArrayBuffer(4))
      for (let refusals = 0; waiting.length > 0 && refusals < MAX_REFUSALS_AT_EXIT; refusals++) {
        if (writeAvailable(fd, waiting) > 0) refusals = 0
        else Atomics.wait(clock, 0, 0, 10)
      }
    })
  }
}
