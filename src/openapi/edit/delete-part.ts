import { isRecord } from '../../base/record'
import type { OpenApiDocument } from '../document'
import { valueAt } from '../json-pointer'
import { applyOperation } from '../patch-text'

/**
 * The document without an operation or schema, and without a path that held nothing else.
 *
 * @param pointer as navigation nodes have it
 */
export function deletePart(document: OpenApiDocument, pointer: string): OpenApiDocument {
  const keys = pointer.split('/').slice(1).map(decodeURIComponent)
  if (keys.length < 2) return document
  let result: unknown = document
  do {
    result = applyOperation(result, { op: 'remove', path: keys })
    keys.pop()
  } while (keys.length > 1 && isEmpty(valueAt(result, keys)))
  return result as OpenApiDocument
}

const isEmpty = (value: unknown): boolean => isRecord(value) && Object.keys(value).length === 0
