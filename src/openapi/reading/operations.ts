import { isRecord, type JsonObject, listOf, textOf } from '../../base/record'
import {
  type OpenApiDocument,
  type Operation,
  ownMember,
  type Parameter,
  type PathItem,
  type Server,
  setMember,
} from '../document'
import { valueAt } from '../json-pointer'
import type { EndpointLocation } from '../move-operation'
import { listOperations, operationKeyPath, withOperation } from '../path-item'
import { localKeys } from '../references/local-reference'
import { dereference } from '../references/resolve-reference'

// Several paths may share one description: then `paths` holds a reference to it, and its operations stand elsewhere.

type Section = 'paths' | 'webhooks'

/** An operation as it was found. What else holds for it is read when somebody asks: there may be thousands. */
export interface PlacedOperation extends EndpointLocation {
  operation: Operation
  /** The keys that lead to the path item which holds it. */
  itemKeys: string[]
  /** What its path says of all operations: the path's own item, then those that this one refers to. */
  pathItems: readonly PathItem[]
}

/** What an operation and its path say; nothing of the path for one that stands in no document. */
export type DescribedOperation = Pick<PlacedOperation, 'operation' | 'pathItems'>

/** The operations below a path, wherever they stand; what stands at the path itself comes first. */
function operationsAt(document: JsonObject, section: Section, path: string): PlacedOperation[] {
  const found = new Map<string, PlacedOperation>()
  const pathItems: PathItem[] = []
  let itemKeys: string[] | undefined = [section, path]
  while (itemKeys) {
    const item = valueAt(document, itemKeys)
    if (!isRecord(item) || pathItems.includes(item)) break
    pathItems.push(item)
    for (const [method, written] of listOperations(item)) {
      if (found.has(method)) continue
      const operation = dereference(written, document) as Operation
      found.set(method, { path, method, operation, itemKeys, pathItems })
    }
    const reference = item.$ref
    itemKeys = typeof reference === 'string' ? localKeys(document, reference) : undefined
  }
  return [...found.values()]
}

/** All operations of `paths` or `webhooks`, in the order of the document. */
export function operationsOf(document: unknown, section: Section = 'paths'): PlacedOperation[] {
  const items = ownMember(document, section)
  return isRecord(items)
    ? Object.keys(items).flatMap((path) => operationsAt(document as JsonObject, section, path))
    : []
}

/**
 * What others can call, and what is counted. Webhooks are calls of the API itself, and what does not begin with "/" is no
 * path yet.
 */
export const endpointsOf = (document: unknown): PlacedOperation[] =>
  operationsOf(document).filter(({ path }) => path.startsWith('/'))

export function findOperation(
  document: unknown,
  { path, method }: EndpointLocation,
  section: Section = 'paths',
): PlacedOperation | undefined {
  if (!isRecord(document)) return undefined
  return operationsAt(document, section, path).find((found) => found.method === method.toLowerCase())
}

/** The keys that lead to the operation itself. */
export const operationKeys = (document: unknown, { itemKeys, method }: PlacedOperation): string[] => [
  ...itemKeys,
  ...operationKeyPath(method, valueAt(document, itemKeys)),
]

/** What tells a parameter from others; nothing yet for one that somebody has only begun to write. */
export const parameterKey = ({ $ref, in: location, name }: Parameter): string | undefined =>
  typeof $ref === 'string' ? $ref : textOf(location) && textOf(name) ? `${location}:${name}` : undefined

/**
 * All parameters of an operation, references followed: those of its path, unless it has the same one itself, and its
 * own. One whose reference leads nowhere stays a reference.
 */
export function operationParameters(
  document: OpenApiDocument,
  { operation, pathItems }: DescribedOperation,
): Parameter[] {
  const merged = new Map<string, Parameter>()
  for (const { parameters } of [...pathItems.toReversed(), operation]) {
    for (const written of listOf(parameters)) {
      const parameter = dereference(written, document)
      const key = isRecord(parameter) && parameterKey(parameter)
      if (key) merged.set(key, parameter as Parameter)
    }
  }
  return [...merged.values()]
}

/** Where an operation is sent when not to the document's servers: as it says itself, else as its path says. */
export const ownServers = ({ operation, pathItems }: DescribedOperation): Server[] | undefined =>
  [operation, ...pathItems]
    .map(({ servers }) => listOf(servers).filter(isRecord))
    .find((servers) => servers.some(({ url }) => textOf(url).trim()))

/** As the document writes them: an operation's own servers, else its path's, else the document's. */
export const operationServers = (
  { servers }: OpenApiDocument,
  described: DescribedOperation = { operation: {}, pathItems: [] },
): Server[] => ownServers(described) ?? listOf(servers).filter(isRecord)

/** The document with another operation in the place of this one; everything else is shared. */
export function withChangedOperation(
  document: OpenApiDocument,
  { itemKeys, method }: Pick<PlacedOperation, 'itemKeys' | 'method'>,
  operation: Operation,
): OpenApiDocument {
  const change = (value: JsonObject, [key, ...inner]: string[]): JsonObject => {
    if (key === undefined) return withOperation(value, method, operation)
    const copy = { ...value }
    setMember(copy, key, change(value[key] as JsonObject, inner))
    return copy
  }
  return change(document, itemKeys)
}
