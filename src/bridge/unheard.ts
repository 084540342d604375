/** What one end of a line has said, for as long as the other may not have heard it: a socket can break at any time. */
export class Unheard<Message> {
  #confirmed = 0
  #messages: Message[] = []

  add(message: Message): void {
    this.#messages.push(message)
  }

  /** The other end has heard this many since the beginning. */
  confirm(count: number): void {
    this.#messages.splice(0, count - this.#confirmed)
    this.#confirmed = Math.max(count, this.#confirmed)
  }

  get messages(): readonly Message[] {
    return this.#messages
  }
}
