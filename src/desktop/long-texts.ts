import { randomBytes } from 'node:crypto'
import { toUSVString } from 'node:util'
import type { ToWindow, WithTickets } from '../bridge/line'
import { FileText, longText } from '../host/file-text'

/**
 * The long texts that are on their way to one page. It fetches them over HTTP: inside of a message they would stop it
 * until all is taken in, unpacked and copied.
 */
export class LongTexts {
  /** With the number of the message that each belongs to. */
  readonly #texts = new Map<string, { text: string | Buffer; message: number }>()
  #packed = 0

  /** The message as it travels, with tickets in the place of its long texts. */
  pack(message: ToWindow): string {
    const tickets: string[] = []
    const number = ++this.#packed
    const packed = JSON.stringify(message, (_, value: unknown) => {
      if (!isLong(value)) return value
      const ticket = randomBytes(32).toString('base64url')
      tickets.push(ticket)
      this.#texts.set(ticket, { text: value instanceof FileText ? value.bytes : value, message: number })
      return ticket
    })
    return tickets.length > 0 ? JSON.stringify({ tickets, message: packed } satisfies WithTickets) : packed
  }

  get(ticket: string): string | Buffer | undefined {
    return this.#texts.get(ticket)?.text
  }

  /** The page has taken in this many messages, and has their texts. */
  confirm(count: number): void {
    for (const [ticket, { message }] of this.#texts) if (message <= count) this.#texts.delete(ticket)
  }
}

const isLong = (value: unknown): value is string | FileText =>
  value instanceof FileText ||
  // Half a character survives in JSON, but not in UTF-8.
  (typeof value === 'string' && value.length >= longText && toUSVString(value) === value)
