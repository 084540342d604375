import { randomBytes, timingSafeEqual } from 'node:crypto'
import type { IncomingMessage } from 'node:http'

const cookieName = 'korrindal-session'

const secret = () => randomBytes(32).toString('base64url')
const equal = (given: string, wanted: string) =>
  given.length === wanted.length && timingSafeEqual(Buffer.from(given), Buffer.from(wanted))

/** Tells our own page from every other page and program. Lives as long as this run of the program. */
export class Session {
  /** The browser gets it over its pipe, or by a one-time link: it stands on no command line. */
  readonly cookie = { name: cookieName, value: secret() }
  readonly #keys = new Set<string>()

  owns(request: IncomingMessage): boolean {
    return (request.headers.cookie ?? '')
      .split('; ')
      .some(
        (pair) =>
          pair.startsWith(`${cookieName}=`) && equal(pair.slice(cookieName.length + 1), this.cookie.value),
      )
  }

  newKey(): string {
    const key = secret()
    this.#keys.add(key)
    return key
  }

  /** True once for each key. */
  redeem(key: string): boolean {
    return this.#keys.delete(key)
  }
}
