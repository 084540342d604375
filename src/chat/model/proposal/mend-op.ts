import { isRecord, type JsonObject, listOf, recordOf } from '../../../base/record'
import { valueAt } from '../../../openapi/json-pointer'
import { isStandardMethod } from '../../../openapi/path-item'
import { templateNames } from '../../../openapi/path-template'
import type { PatchOp } from '../cards'

type Place = 'paths' | 'item' | 'operation' | 'responses' | 'response' | 'parameters' | 'parameter'

const withinOperation: Record<string, Place[]> = {
  parameters: ['parameters', 'parameter'],
  responses: ['responses', 'response'],
}
const componentPlaces: Record<string, Place> = { parameters: 'parameter', responses: 'response' }

/** What stands at a path of a document, where something may be missing that has one meaning only. */
function placeAt([section, ...path]: readonly string[]): Place | undefined {
  const [first, second, ...inner] = path
  if (section === 'components') return path.length === 2 ? componentPlaces[first!] : undefined
  if (section !== 'paths') return undefined
  if (first === undefined) return 'paths'
  if (second === undefined) return 'item'
  if (!isStandardMethod(second)) return withinOperation[second]?.[inner.length]
  const [member, ...deeper] = inner
  return member === undefined ? 'operation' : withinOperation[member]?.[deeper.length]
}

const phrases: Record<string, string> = {
  200: 'OK',
  201: 'Created',
  202: 'Accepted',
  204: 'No content',
  400: 'Bad request',
  401: 'Not signed in',
  403: 'Not allowed',
  404: 'Not found',
  409: 'Conflict',
  422: 'Invalid',
  429: 'Too many requests',
  500: 'Server error',
  default: 'Error',
}

/** What Swagger 2 has beside the name of a parameter stands in its schema since. */
const ofSchema = ['type', 'format', 'enum', 'default', 'items', 'minimum', 'maximum', 'pattern']

/**
 * A change with what a model has left out and could only have meant in one way.
 *
 * @param note hears of each, in a sentence for the user
 */
export function mendOp(op: PatchOp, document: unknown, note: (sentence: string) => void): PatchOp {
  /** Of paths that the change brings itself. */
  const shared = new Map<string, unknown[]>()
  return op.op === 'remove' ? op : { ...op, value: mend(op.path, op.value) }

  function mend(path: string[], value: unknown): unknown {
    const place = placeAt(path)
    if (!place) return value
    if (Array.isArray(value)) {
      return place === 'parameters' ? value.map((each) => mend([...path, '-'], each)) : value
    }
    if (!isRecord(value) || '$ref' in value) return value
    if (place === 'item') shared.set(path[1]!, listOf(value.parameters))
    const members = Object.fromEntries(
      Object.entries(value).map(([written, member]) => {
        const key = keyIn(place, written)
        return [key, mend([...path, key], member)]
      }),
    )
    if (place === 'response') return described(members, path)
    if (place === 'parameter') return declared(members)
    return place === 'operation' ? withPathParameters(members, path) : members
  }

  function described(response: JsonObject, path: string[]): JsonObject {
    if (typeof response.description === 'string') return response
    const status = path.at(-1)!
    note(`Response ${status} was given a description.`)
    const old = recordOf(valueAt(document, path)).description
    return { ...response, description: old ?? phrases[status] ?? 'Answer' }
  }

  function declared({ ...parameter }: JsonObject): JsonObject {
    const { name, in: where, required, schema, content } = parameter
    if (where === 'path' && required !== true) {
      note(`Parameter "${name}" was marked as required.`)
      parameter.required = true
    }
    if (schema || content) return parameter
    note(`Parameter "${name}" was given a schema.`)
    const given = Object.entries(parameter).filter(([key]) => ofSchema.includes(key))
    for (const [key] of given) delete parameter[key]
    return { ...parameter, schema: { type: 'string', ...Object.fromEntries(given) } }
  }

  function withPathParameters(operation: JsonObject, place: string[]): JsonObject {
    const path = place[1]!
    const own = listOf(operation.parameters)
    const all = [
      ...own,
      ...(shared.get(path) ?? []),
      ...listOf(valueAt(document, ['paths', path, 'parameters'])),
    ].map(recordOf)
    if (all.some(({ $ref }) => $ref)) return operation
    const inPath = (name: string) => (parameter: JsonObject) =>
      parameter.in === 'path' && parameter.name === name
    const missing = templateNames(path).filter((name) => !all.some(inPath(name)))
    if (missing.length === 0) return operation
    for (const name of missing) note(`Parameter "${name}" was added.`)
    const old = listOf(recordOf(valueAt(document, place)).parameters).map(recordOf)
    const added = missing.map(
      (name) => old.find(inPath(name)) ?? { name, in: 'path', required: true, schema: { type: 'string' } },
    )
    return { ...operation, parameters: [...own, ...added] }
  }
}

function keyIn(place: Place, key: string): string {
  if (place === 'paths') return /^(?:\/|x-)/.test(key) ? key : `/${key}`
  return place === 'responses' ? key.replace(/^([1-5])xx$/, '$1XX') : key
}
