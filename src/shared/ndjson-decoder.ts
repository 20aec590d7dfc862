/** Tool calls carry pictures and whole files, but none comes near this. */
const MAX_LINE_LENGTH = 64 * 1024 * 1024

interface DecoderOptions {
  maxLineLength?: number
  onTooLong?(): void
}

/**
 * Cuts a stream of bytes into lines and gives each line's JSON value; lines that hold none are skipped. Node's readline
 * would do only nearly: from version 24 on it also breaks lines at U+2028, which JSON texts may contain.
 */
export class NdjsonDecoder {
  readonly #options: Required<DecoderOptions>
  readonly #text = new TextDecoder()
  #listener: (value: unknown) => void = () => {}
  #line: string[] = []
  #length = 0

  constructor({ maxLineLength = MAX_LINE_LENGTH, onTooLong = () => {} }: DecoderOptions = {}) {
    this.#options = { maxLineLength, onTooLong }
  }

  onMessage(listener: (value: unknown) => void): void {
    this.#listener = listener
  }

  feed(bytes: Uint8Array): void {
    const [rest = '', ...beginnings] = this.#text.decode(bytes, { stream: true }).split('\n')
    this.#keep(rest)
    for (const beginning of beginnings) {
      this.#deliver()
      this.#keep(beginning)
    }
  }

  /** Forgets the line that has not ended yet. */
  reset(): void {
    this.#line = []
    this.#length = 0
  }

  #keep(piece: string): void {
    const { maxLineLength, onTooLong } = this.#options
    const fitted = this.#length <= maxLineLength
    this.#length += piece.length
    if (this.#length <= maxLineLength) {
      this.#line.push(piece)
    } else if (fitted) {
      this.#line = []
      onTooLong()
    }
  }

  #deliver(): void {
    const line = this.#line.join('')
    this.reset()
    let value: unknown
    try {
      value = JSON.parse(line)
    } catch {
      return
    }
    this.#listener(value)
  }
}
