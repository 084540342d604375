import { isRecord } from '../../base/record'
import { checkStandsHere } from '../check-stands-here'
import type { OpenApiDocument } from '../document'
import { pointerTo, valueAt } from '../json-pointer'
import { applyOperation } from '../patch-text'
import { findOperation, operationsOf, type PlacedOperation } from '../reading/operations'

/**
 * The document without an operation or schema, and without a path that held nothing else. Fails for an operation that
 * other paths have as well: they would lose it, too.
 *
 * @param pointer as navigation nodes have it
 */
export function deletePart(document: OpenApiDocument, pointer: string): OpenApiDocument {
  const [section, name, ...inner] = pointer.split('/').slice(1).map(decodeURIComponent)
  if (section === undefined || name === undefined) return document
  const isOperation = section === 'paths' || section === 'webhooks'
  const place = isOperation && findOperation(document, { path: name, method: inner.at(-1) ?? '' }, section)
  if (isOperation && inner.length > 0 && !place) checkStandsHere(document, name, section)
  const sharing = place ? pathsWith(document, place) : []
  if (sharing.length > 1) {
    throw new Error(
      `${sharing.join(', ')} share this operation. Edit the path definition that they refer to.`,
    )
  }
  const itemKeys = place ? place.itemKeys : [section, name]
  const keys = [...itemKeys, ...inner]
  // What a reference leads to must stay.
  const fewest = itemKeys[1] === name ? 1 : itemKeys.length
  let result: unknown = document
  do {
    result = applyOperation(result, { op: 'remove', path: keys })
    keys.pop()
  } while (keys.length > fewest && isEmpty(valueAt(result, keys)))
  return result as OpenApiDocument
}

function pathsWith(document: OpenApiDocument, { itemKeys, method }: PlacedOperation): string[] {
  const place = pointerTo(itemKeys)
  return [...operationsOf(document), ...operationsOf(document, 'webhooks')]
    .filter((other) => other.method === method && pointerTo(other.itemKeys) === place)
    .map(({ path }) => path)
}

const isEmpty = (value: unknown): boolean => isRecord(value) && Object.keys(value).length === 0
