import { createHash, randomBytes, timingSafeEqual } from 'node:crypto'
import type { IncomingMessage } from 'node:http'

/** Tells our own pages from every other page and program. Lives as long as this run of the program. */
export class Session {
  /** For the links that let one page in each. */
  readonly #keys = new Set<string>()
  readonly #usedKeys = new Set<string>()
  /** What the pages that were let in have chosen for themselves. */
  readonly #secrets: Buffer[] = []

  /** Our own window may ask for its page before it has been given its key. */
  keyOnItsWay: Promise<void> | undefined

  newKey(): string {
    const key = randomBytes(32).toString('base64url')
    this.#keys.add(key)
    return key
  }

  /** A page names its secret as a protocol of its socket, and the first time the key of its link with it. */
  admits(request: IncomingMessage): boolean {
    const [, secret, key] = (request.headers['sec-websocket-protocol'] ?? '').split(/, */)
    return this.letsIn(secret, key)
  }

  letsIn(secret = '', key = ''): boolean {
    if (secret.length < 32) return false
    if (this.knows(secret)) return true
    const isInvited = this.#keys.delete(key)
    if (isInvited) {
      this.#usedKeys.add(key)
      this.#secrets.push(digestOf(secret))
    }
    return isInvited
  }

  wasUsed(key: string): boolean {
    return this.#usedKeys.has(key)
  }

  /** The secret belongs to a page that was let in. */
  knows(secret: string): boolean {
    const digest = digestOf(secret)
    return this.#secrets.some((known) => timingSafeEqual(known, digest))
  }
}

const digestOf = (secret: string) => createHash('sha256').update(secret).digest()
