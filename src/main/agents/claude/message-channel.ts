/** The input of a conversation: a stream that stays open, so that messages can be added for as long as it runs. */
export class MessageChannel<Message> {
  readonly #buffer: Message[] = []
  #wakeReader = () => {}
  #isReaderWaiting = false
  #onRead: (() => void)[] = []
  #isClosed = false

  push(message: Message): void {
    if (this.#isClosed) return
    this.#isReaderWaiting = false
    this.#buffer.push(message)
    this.#wakeReader()
  }

  /** Ends the stream; unread messages are dropped. */
  close(): void {
    this.#isClosed = true
    this.#wakeReader()
    this.#reportRead()
  }

  /** Resolves when the reader has dealt with all messages and waits for the next one, or the stream has ended. */
  async whenRead(): Promise<void> {
    if (this.#isReaderWaiting || this.#isClosed) return
    await new Promise<void>((resolve) => this.#onRead.push(resolve))
  }

  /** For one reader. */
  async *generator(): AsyncGenerator<Message> {
    while (!this.#isClosed) {
      if (this.#buffer.length > 0) yield this.#buffer.shift() as Message
      else {
        await new Promise<void>((resolve) => {
          this.#wakeReader = resolve
          this.#isReaderWaiting = true
          this.#reportRead()
        })
      }
    }
  }

  #reportRead(): void {
    for (const resolve of this.#onRead.splice(0)) resolve()
  }
}
