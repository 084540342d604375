import { isRecord, type JsonObject, recordOf } from '../../base/record'
import { tryJson } from '../../base/try-json'
import type { ProtocolResponse } from '../../bridge/services/protocol'
import { ownMember } from '../../openapi/document'
import { identifierIn } from '../../openapi/identifier-in'
import { percentDecoded, valueAt } from '../../openapi/json-pointer'
import type { PlacedOperation } from '../../openapi/reading/operations'
import { headerOf } from '../../scenario/model/run/answer'
import type { SnippetRequest } from '../../snippets/request'
import { withoutSlash } from './turns'

/** What is known of a thing. */
interface Known {
  answer: unknown
  /** Where it is, by a server that may answer nothing else. */
  location?: string
  /** What the request has said of it, names in its path among that. */
  sent: JsonObject
  /** What its collection held before it was made. */
  before?: unknown
}

/**
 * The things of a server that a test has made or met, by the path of their collection. A test changes and deletes its
 * own: so it finds the same server when it runs again.
 */
export class Records {
  readonly #made = new Map<string, Known>()
  readonly #met = new Map<string, Known>()

  /** What a parameter of a path stands for, where the test itself has made such a thing. */
  own = (path: string, name: string): unknown => {
    const collection = collectionOf(path, name)
    const known = this.#made.get(collection)
    const value = identifierOf(known, name, (holder) => isItself(holder, collection))
    // Who adds the tag "urgent" may be told of the one that is there.
    const wasThere = thingsIn(known?.before).some((thing) => String(nameOf(thing, name)) === String(value))
    return wasThere ? undefined : value
  }

  /** The same, or of one that was there already. */
  any = (path: string, name: string): unknown =>
    this.own(path, name) ?? identifierOf(this.#met.get(collectionOf(path, name)), name)

  /** @param before what the collection held to which the request has added something */
  learn(
    { method, path, operation }: PlacedOperation,
    request: SnippetRequest,
    response: ProtocolResponse,
    before?: unknown,
  ): void {
    const { status, headers, body } = response
    if (status < 200 || status > 299) return
    const names = request.parameters.filter((each) => each.in === 'path')
    const known: Known = {
      answer: tryJson(body),
      location: headerOf(headers, 'location'),
      sent: {
        ...recordOf(request.body?.value),
        ...Object.fromEntries(names.map(({ name, value }) => [name, value])),
      },
      before,
    }
    // What such an answer tells of may have been there before.
    const isOld =
      (Array.isArray(known.answer) && known.answer.length > 1) ||
      (status !== 201 && '201' in recordOf(operation.responses))
    if (method === 'post' && !isOld) this.#made.set(withoutSlash(path), known)
    if (method === 'get') this.#met.set(withoutSlash(path), known)
    const name = lastName(path)
    if (!name) return
    // Whoever puts something where nothing was has chosen its name.
    if (method === 'put' && status === 201) this.#made.set(collectionOf(path, name), known)
    if (method === 'delete') this.#made.delete(collectionOf(path, name))
  }

  /** Those of the operations that delete what the test has made and left. */
  cleaners<Placed extends PlacedOperation>(operations: readonly Placed[]): Placed[] {
    return operations.filter(({ method, path }) => {
      const name = lastName(path)
      return method === 'delete' && name !== undefined && this.own(path, name) !== undefined
    })
  }
}

/** The name that a path ends with. */
const lastName = (path: string): string | undefined => /\{([^{}]+)\}\/?$/.exec(path)?.[1]

const collectionOf = (path: string, name: string): string => withoutSlash(path.split(`{${name}}`)[0]!)

/** The members of a list, which may be wrapped up: {"data": [{"id": 7}], "total": 1}. */
const thingsIn = (answer: unknown): unknown[] =>
  Array.isArray(answer) ? answer : isRecord(answer) ? Object.values(answer).flatMap(thingsIn) : []

const nameOf = (thing: unknown, name: string): unknown => {
  const keys = identifierIn(thing, name)
  return keys ? valueAt(thing, keys) : thing
}

/** Whether a member of an answer holds the thing that was made: that of a subscription may tell of its customer alone. */
const isItself = (holder: string, collection: string): boolean =>
  /^(?:\d+|body|content|data|entity|items?|object|payload|records?|response|results?|value)$/i.test(holder) ||
  collection.toLowerCase().includes(holder.slice(0, 4).toLowerCase())

/** @param isMeant whether a member that wraps up an answer holds the thing */
function identifierOf(
  known: Known | undefined,
  name: string,
  isMeant: (holder: string) => boolean = () => true,
): unknown {
  if (!known) return undefined
  const { answer, location = '', sent } = known
  const keys = identifierIn(answer, name)
  if (keys?.slice(0, -1).every(isMeant)) return valueAt(answer, keys)
  const [, last] = /([^/]+)\/?(?:[?#].*)?$/.exec(location) ?? []
  return last === undefined ? ownMember(sent, name) : percentDecoded(last)
}
