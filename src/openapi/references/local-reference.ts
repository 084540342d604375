import { fragmentKeys, pointerKeys, valueAt } from '../json-pointer'
import { namedKeys } from './named-places'

/**
 * The keys that a reference within the document leads along: "#", "#/…", or a name that a schema gives itself. Undefined
 * for any other. Tools disagree on whether a name such as "List<Pet>" is percent-encoded: each is taken as written where
 * the document has it so, else decoded.
 */
export function localKeys(document: unknown, reference: string): string[] | undefined {
  if (reference !== '#' && !reference.startsWith('#/')) return namedKeys(document, reference)
  const keys = pointedKeys(document, reference)
  // Within a schema with an address of its own, pointers begin there.
  return valueAt(document, keys) === undefined ? (namedKeys(document, reference) ?? keys) : keys
}

function pointedKeys(document: unknown, reference: string): string[] {
  const written = pointerKeys(reference)
  if (!reference.includes('%')) return written
  let holder = document
  return fragmentKeys(reference).map((decoded, index) => {
    const key = valueAt(holder, [written[index]!]) === undefined ? decoded : written[index]!
    holder = valueAt(holder, [key])
    return key
  })
}

/** What a reference within the document points to; undefined for any other, and where there is nothing. */
export function resolveLocalPointer(reference: string, document: unknown): unknown {
  const keys = localKeys(document, reference)
  return keys && valueAt(document, keys)
}
