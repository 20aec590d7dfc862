/** The input of a conversation: a stream that stays open, so that messages can be added for as long as it runs. */
export class MessageChannel<Message> {
  readonly #buffer: Message[] = []
  #wakeReader = () => {}
  #isClosed = false

  push(message: Message): void {
    if (this.#isClosed) return
    this.#buffer.push(message)
    this.#wakeReader()
  }

  /** Ends the stream; unread messages are dropped. */
  close(): void {
    this.#isClosed = true
    this.#wakeReader()
  }

  /** For one reader. */
  async *generator(): AsyncGenerator<Message> {
    while (!this.#isClosed) {
      if (this.#buffer.length > 0) yield this.#buffer.shift() as Message
      else {
        await new Promise<void>((resolve) => {
          this.#wakeReader = resolve
        })
      }
    }
  }
}
