import { isRecord, type JsonObject } from '../../base/record'
import { ownMember } from '../../openapi/document'
import { pointerKeys } from '../../openapi/json-pointer'

/** What "#/…" points to in the document, through objects only. */
export function localTarget(document: unknown, reference: string): unknown {
  if (reference === '#') return document
  if (!reference.startsWith('#/')) return undefined
  // Tools disagree on whether a name such as "List<Pet>" is percent-encoded: as written first, then decoded.
  return pointerKeys(reference).reduce(
    (value, key) => ownMember(value, key) ?? ownMember(value, decoded(key)),
    document,
  )
}

function decoded(key: string): string {
  try {
    return decodeURIComponent(key)
  } catch {
    return key
  }
}

export const isReference = (value: unknown): value is JsonObject & { $ref: string } =>
  isRecord(value) && typeof value.$ref === 'string' && value.$ref !== ''

/** The target of a reference, one step far; any other value as it is. */
export const followLocalRef = (document: unknown, value: unknown): unknown =>
  isReference(value) ? localTarget(document, value.$ref) : value
