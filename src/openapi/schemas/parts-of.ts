import { isRecord, type JsonObject, listOf } from '../../base/record'
import { dereference } from '../references/resolve-reference'

/** A schema and all that it says to be part of it. */
export function partsOf(schema: unknown, document: JsonObject, depth = 0): JsonObject[] {
  const found = dereference(schema, document)
  if (!isRecord(found) || depth > 20) return []
  return [found, ...listOf(found.allOf).flatMap((part) => partsOf(part, document, depth + 1))]
}
