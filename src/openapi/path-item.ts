import { isRecord, type JsonObject } from '../base/record'
import { type Operation, ownMember, type PathItem, setMember } from './document'
import { withAddedInPlace } from './usual-order'

/** The methods with a key of their own in a path item, in the order in which operations are listed. */
export const pathItemMethods = [
  'get',
  'put',
  'post',
  'delete',
  'options',
  'head',
  'patch',
  'trace',
  'query',
] as const

const standardMethods: ReadonlySet<string> = new Set(pathItemMethods)

/** A token of RFC 9110, section 5.6.2. */
const methodToken = /^[\w!#$%&'*+.^`|~-]+$/

export const isMethodToken = (value: unknown): value is string =>
  typeof value === 'string' && methodToken.test(value)

export const isStandardMethod = (value: unknown): boolean =>
  typeof value === 'string' && standardMethods.has(value.toLowerCase())

/** All operations of a path item as (lower-case method, operation), whatever key holds them. */
export function listOperations(pathItem: unknown): [method: string, operation: Operation][] {
  if (!isRecord(pathItem)) return []
  const found: [string, Operation][] = []
  for (const method of pathItemMethods) {
    const operation = ownMember(pathItem, method)
    if (isRecord(operation)) found.push([method, operation])
  }
  const additional = ownMember(pathItem, 'additionalOperations')
  if (isRecord(additional)) {
    for (const [key, operation] of Object.entries(additional)) {
      if (isMethodToken(key) && !isStandardMethod(key) && isRecord(operation)) {
        found.push([key.toLowerCase(), operation])
      }
    }
  }
  return found
}

export const listOperationMethods = (pathItem: unknown): string[] =>
  listOperations(pathItem).map(([method]) => method)

/** The keys that lead from a path item to the operation of `method`, whether or not it exists. */
export function operationKeyPath(method: string, pathItem?: unknown): [string] | [string, string] {
  if (!isMethodToken(method)) throw new TypeError(`Invalid HTTP method: ${method}`)
  const lower = method.toLowerCase()
  if (standardMethods.has(lower)) return [lower]
  const additional = ownMember(pathItem, 'additionalOperations')
  const existing = isRecord(additional)
    ? Object.keys(additional).find((key) => key.toLowerCase() === lower)
    : undefined
  return ['additionalOperations', existing ?? method.toUpperCase()]
}

/** The value stored for the method, as it stands: it need not be an object. */
export function getOperation(pathItem: unknown, method: string): Operation | undefined {
  if (!isMethodToken(method)) return undefined
  return operationKeyPath(method, pathItem).reduce<unknown>(ownMember, pathItem) as Operation | undefined
}

/** Changes `pathItem` in place. */
export function setOperation(pathItem: PathItem, method: string, operation: Operation): void {
  const [key, additionalKey] = operationKeyPath(method, pathItem)
  if (additionalKey === undefined) {
    pathItem[key] = operation
    return
  }
  if (!isRecord(ownMember(pathItem, key))) pathItem[key] = {}
  setMember(pathItem[key] as JsonObject, additionalKey, operation)
}

/** Changes `pathItem` in place. */
export function deleteOperation(pathItem: PathItem, method: string): void {
  const [key, additionalKey] = operationKeyPath(method, pathItem)
  if (additionalKey === undefined) {
    delete pathItem[key]
    return
  }
  const additional = ownMember(pathItem, key)
  if (!isRecord(additional)) return
  delete additional[additionalKey]
  if (Object.keys(additional).length === 0) delete pathItem[key]
}

/** A copy of the path item without the operation; everything else is shared with the input. */
export function withoutOperation(pathItem: PathItem, method: string): PathItem {
  const copy = { ...pathItem }
  if (isRecord(copy.additionalOperations)) copy.additionalOperations = { ...copy.additionalOperations }
  deleteOperation(copy, method)
  return copy
}

/** A copy of the path item with the operation set; everything else is shared with the input. */
export function withOperation(
  pathItem: PathItem | undefined,
  method: string,
  operation: Operation,
): PathItem {
  const copy = { ...pathItem }
  if (isRecord(copy.additionalOperations)) copy.additionalOperations = { ...copy.additionalOperations }
  setOperation(copy, method, withAddedInPlace(operation, getOperation(pathItem, method)))
  return copy
}
