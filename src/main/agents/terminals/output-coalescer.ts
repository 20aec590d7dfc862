const WINDOW_MS = 16
const MAX_CHARS = 64 * 1024

/** Joins a terminal's many small pieces of output into at most one delivery per frame, or per 64 KiB. */
export class OutputCoalescer {
  readonly #deliver: (text: string) => void
  #buffer = ''
  #timer: NodeJS.Timeout | undefined

  constructor(deliver: (text: string) => void) {
    this.#deliver = deliver
  }

  push(text: string): void {
    this.#buffer += text
    if (this.#buffer.length >= MAX_CHARS) this.flush()
    else this.#timer ??= setTimeout(() => this.flush(), WINDOW_MS)
  }

  flush(): void {
    const text = this.#buffer
    this.discard()
    if (text) this.#deliver(text)
  }

  discard(): void {
    clearTimeout(this.#timer)
    this.#timer = undefined
    this.#buffer = ''
  }
}
