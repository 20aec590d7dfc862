export const TERMINAL_BUFFER_MAX_CHARS = 512 * 1024

// biome-ignore lint/suspicious/noControlCharactersInRegex: terminal sequences begin with ESC.
const MODE_SWITCH = /\x1b\[\?([\d;]+)([hl])/g

/** The most recent output of a terminal. */
export class CappedChunkBuffer {
  readonly #cap: number
  #chunks: string[] = []
  #size = 0
  /** The last switch of each mode in the dropped output, such as the alternate screen or bracketed paste. */
  readonly #modes = new Map<number, string>()

  constructor(cap: number) {
    this.#cap = cap
  }

  push(chunk: string): void {
    this.#chunks.push(chunk)
    this.#size += chunk.length
    while (this.#size > this.#cap && this.#chunks.length > 1) this.#drop(this.#chunks.shift() ?? '')
    if (this.#size <= this.#cap) return
    this.#drop(chunk.slice(0, -this.#cap))
    this.#chunks = [chunk.slice(-this.#cap)]
  }

  /** The output, preceded by the mode switches that it depends on. */
  read(): string {
    const modes = [...this.#modes].map(([mode, state]) => `\x1b[?${mode}${state}`)
    return modes.join('') + this.#chunks.join('')
  }

  flush(): string {
    const text = this.read()
    this.#chunks = []
    this.#size = 0
    this.#modes.clear()
    return text
  }

  #drop(text: string): void {
    this.#size -= text.length
    for (const [, modes = '', state = ''] of text.matchAll(MODE_SWITCH)) {
      for (const mode of modes.split(';').map(Number)) if (mode < 10_000) this.#modes.set(mode, state)
    }
  }
}
