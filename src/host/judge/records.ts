import type { JsonObject } from '../../base/record'
import { ownMember } from '../../openapi/document'
import { percentDecoded } from '../../openapi/json-pointer'
import type { PlacedOperation } from '../../openapi/operations-of'
import { identifierIn } from './identifier-in'

interface Known {
  /** What an answer has told of the thing. */
  answer: unknown
  location?: string
  /** What the request has said of it, names in its path among that. */
  sent: JsonObject
}

/**
 * The things of a server that a test has made or met, by the path of their collection. A test changes and deletes its
 * own: so it finds the same server when it runs again.
 */
export class Records {
  readonly #made = new Map<string, Known>()
  readonly #met = new Map<string, Known>()

  /** What a parameter of a path stands for, where the test itself has made such a thing. */
  own = (path: string, name: string): unknown => identifierOf(this.#made.get(collectionOf(path, name)), name)

  /** The same, or of one that was there already. */
  any = (path: string, name: string): unknown =>
    this.own(path, name) ?? identifierOf(this.#met.get(collectionOf(path, name)), name)

  learn({ method, path }: PlacedOperation, status: number, known: Known): void {
    if (status < 200 || status > 299) return
    if (method === 'post') this.#made.set(withoutSlash(path), known)
    if (method === 'get') this.#met.set(withoutSlash(path), known)
    // Whoever puts something where nothing was has chosen its name.
    const name = /\{([^{}]+)\}\/?$/.exec(path)?.[1]
    if (method === 'put' && status === 201 && name) {
      this.#made.set(collectionOf(path, name), known)
    }
  }
}

const withoutSlash = (path: string): string => path.replace(/\/$/, '')
const collectionOf = (path: string, name: string): string => withoutSlash(path.split(`{${name}}`)[0]!)

function identifierOf(known: Known | undefined, name: string): unknown {
  if (!known) return undefined
  // A server that answers nothing may still say where the new thing is.
  const [, last] = /([^/]+)\/?(?:[?#].*)?$/.exec(known.location ?? '') ?? []
  return identifierIn(known.answer, name) ?? (last && percentDecoded(last)) ?? ownMember(known.sent, name)
}
