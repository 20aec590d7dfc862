import { logger } from '@main/core/logging/logger'

const NEWLINE = 0x0a

/** Tool calls carry pictures and whole files, but none comes near this. */
const MAX_LINE_BYTES = 64 * 1024 * 1024

/** Cuts a stream of bytes into lines and gives each line's JSON value; lines that hold none are skipped. */
export class NdjsonDecoder {
  readonly #maxLineBytes: number
  #listener: (value: unknown) => void = () => {}
  #line: Uint8Array[] = []
  #length = 0

  constructor(maxLineBytes = MAX_LINE_BYTES) {
    this.#maxLineBytes = maxLineBytes
  }

  onMessage(listener: (value: unknown) => void): void {
    this.#listener = listener
  }

  feed(bytes: Uint8Array): void {
    let start = 0
    for (let end = bytes.indexOf(NEWLINE); end !== -1; end = bytes.indexOf(NEWLINE, start)) {
      this.#keep(bytes.subarray(start, end))
      start = end + 1
      this.#deliver()
    }
    this.#keep(bytes.subarray(start))
  }

  /** Forgets the line that has not ended yet. */
  reset(): void {
    this.#line = []
    this.#length = 0
  }

  #keep(bytes: Uint8Array): void {
    const fitted = this.#length <= this.#maxLineBytes
    this.#length += bytes.length
    if (this.#length <= this.#maxLineBytes) {
      if (bytes.length > 0) this.#line.push(bytes)
    } else if (fitted) {
      this.#line = []
      logger.warn('mcp-bridge', 'socket', `Dropped a record of more than ${this.#maxLineBytes} bytes`)
    }
  }

  #deliver(): void {
    // Only a whole line is decoded: a character may be split between two reads.
    const text = Buffer.concat(this.#line).toString()
    this.reset()
    let value: unknown
    try {
      value = JSON.parse(text)
    } catch {
      return
    }
    this.#listener(value)
  }
}
