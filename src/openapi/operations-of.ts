import { isRecord, type JsonObject } from '../base/record'
import { type OpenApiDocument, type Operation, ownMember, setMember } from './document'
import { valueAt } from './json-pointer'
import type { EndpointLocation } from './move-operation'
import { listOperations, withOperation } from './path-item'
import { localKeys } from './references/local-reference'
import { maxHops } from './references/resolve-reference'

// Several paths may share one description: then `paths` holds a reference to it, and its operations stand elsewhere.

type Section = 'paths' | 'webhooks'

export interface PlacedOperation extends EndpointLocation {
  operation: Operation
  /** The keys that lead to the path item which holds it. */
  itemKeys: string[]
}

/** The operations below a path, wherever they stand; what stands at the path itself comes first. */
function operationsAt(document: JsonObject, section: Section, path: string): PlacedOperation[] {
  const found: PlacedOperation[] = []
  let itemKeys: string[] | undefined = [section, path]
  for (let hop = 0; itemKeys && hop < maxHops; hop++) {
    const item = valueAt(document, itemKeys)
    for (const [method, operation] of listOperations(item)) {
      if (!found.some((other) => other.method === method)) found.push({ path, method, operation, itemKeys })
    }
    const reference = ownMember(item, '$ref')
    itemKeys = typeof reference === 'string' ? localKeys(document, reference) : undefined
  }
  return found
}

/** All operations of `paths` or `webhooks`, in the order of the document. */
export function operationsOf(document: unknown, section: Section = 'paths'): PlacedOperation[] {
  const items = ownMember(document, section)
  return isRecord(items)
    ? Object.keys(items).flatMap((path) => operationsAt(document as JsonObject, section, path))
    : []
}

export function findOperation(
  document: unknown,
  { path, method }: EndpointLocation,
  section: Section = 'paths',
): PlacedOperation | undefined {
  if (!isRecord(document)) return undefined
  return operationsAt(document, section, path).find((found) => found.method === method.toLowerCase())
}

/** The document with another operation in the place of this one; everything else is shared. */
export function withChangedOperation(
  document: OpenApiDocument,
  { itemKeys, method }: PlacedOperation,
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
