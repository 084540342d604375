import { isRecord, type JsonObject, listOf } from '../../base/record'
import { dereference } from '../references/resolve-reference'

/** A schema and all that it says to be part of it. */
export function partsOf(schema: unknown, document: JsonObject, depth = 0): JsonObject[] {
  const found = dereference(schema, document)
  if (!isRecord(found) || depth > 20) return []
  return [found, ...listOf(found.allOf).flatMap((part) => partsOf(part, document, depth + 1))]
}

/** The same with whatever it may be instead. */
export const choicesOf = (schema: unknown, document: JsonObject, depth = 0): JsonObject[] =>
  partsOf(schema, document).flatMap((part) => {
    const choices = depth < 4 ? [...listOf(part.anyOf), ...listOf(part.oneOf)] : []
    return [part, ...choices.flatMap((choice) => choicesOf(choice, document, depth + 1))]
  })
