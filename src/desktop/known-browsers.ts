import { createPublicKey, randomBytes, verify } from 'node:crypto'
import { join } from 'node:path'
import { readIfThere } from '../host/read-if-there'
import { writeWhole } from '../host/write-whole'

interface KnownBrowser {
  /** Public, of a pair that the browser has made. */
  key: string
  /** When it was let in last. */
  seen: string
}

const staysKnownMs = 90 * 24 * 3600_000
/** Anybody on the machine may ask. */
const openQuestions = 100

/** The browsers that were let in with a link, and need none after a restart. */
export class KnownBrowsers {
  readonly #path: string
  readonly #questions = new Set<string>()
  #turn: Promise<unknown> = Promise.resolve()

  constructor(folder: string) {
    this.#path = join(folder, 'browsers.json')
  }

  /** What a browser has to sign. */
  question(): string {
    const question = randomBytes(32).toString('base64url')
    this.#questions.add(question)
    for (const old of [...this.#questions].slice(0, -openQuestions)) this.#questions.delete(old)
    return question
  }

  async knows(question: string, key: string, signature: string): Promise<boolean> {
    if (!this.#questions.delete(question)) return false
    if (!(await this.#read()).some((browser) => browser.key === key)) return false
    const publicKey = createPublicKey({ key: Buffer.from(key, 'base64'), format: 'der', type: 'spki' })
    const signed = { key: publicKey, dsaEncoding: 'ieee-p1363' } as const
    return verify('sha256', Buffer.from(question), signed, Buffer.from(signature, 'base64'))
  }

  keep(key: string): Promise<void> {
    const kept = this.#turn.then(async () => {
      const others = (await this.#read()).filter((browser) => browser.key !== key)
      const browsers = [...others, { key, seen: new Date().toISOString() }]
      await writeWhole(this.#path, JSON.stringify(browsers, null, 2))
    })
    this.#turn = kept.catch(() => {})
    return kept
  }

  async #read(): Promise<KnownBrowser[]> {
    const browsers = JSON.parse((await readIfThere(this.#path)) || '[]') as KnownBrowser[]
    return browsers.filter(({ seen }) => Date.now() - Date.parse(seen) < staysKnownMs)
  }
}
