import { randomBytes } from 'node:crypto'
import { toUSVString } from 'node:util'
import type { ToWindow, WithTickets } from '../bridge/line'
import { FileText, longText } from '../host/file-text'

/**
 * The long texts that are on their way to one page. It fetches them over HTTP, each once: inside of a message they
 * would stop it until all is taken in, unpacked and copied.
 */
export class LongTexts {
  readonly #texts = new Map<string, string | Buffer>()

  /** The message as it travels, with tickets in the place of its long texts. */
  pack(message: ToWindow): string {
    const tickets: string[] = []
    const packed = JSON.stringify(message, (_, value: unknown) => {
      if (!isLong(value)) return value
      const ticket = randomBytes(32).toString('base64url')
      tickets.push(ticket)
      this.#texts.set(ticket, value instanceof FileText ? value.bytes : value)
      return ticket
    })
    return tickets.length > 0 ? JSON.stringify({ tickets, message: packed } satisfies WithTickets) : packed
  }

  take(ticket: string): string | Buffer | undefined {
    const text = this.#texts.get(ticket)
    this.#texts.delete(ticket)
    return text
  }
}

const isLong = (value: unknown): value is string | FileText =>
  value instanceof FileText ||
  // Half a character survives in JSON, but not in UTF-8.
  (typeof value === 'string' && value.length >= longText && toUSVString(value) === value)
