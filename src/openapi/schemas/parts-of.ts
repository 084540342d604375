import { isRecord, type JsonObject, listOf } from '../../base/record'
import { dereference } from '../references/resolve-reference'

/** A schema and all that it says to be part of it. */
export function partsOf(schema: unknown, document: JsonObject, depth = 0): JsonObject[] {
  const found = dereference(schema, document)
  if (!isRecord(found) || depth > 20) return []
  return [found, ...listOf(found.allOf).flatMap((part) => partsOf(part, document, depth + 1))]
}

/** The same with whatever it may be instead. */
export function choicesOf(schema: unknown, document: JsonObject): JsonObject[] {
  const found = new Set(partsOf(schema, document))
  // Grows while it is read. Kinds that name their base, which names them all, lead back here again and again.
  for (const { anyOf, oneOf } of found) {
    for (const choice of [...listOf(anyOf), ...listOf(oneOf)]) {
      for (const part of partsOf(choice, document)) found.add(part)
    }
  }
  return [...found]
}
