import { pointerKeys, valueAt } from '../../openapi/json-pointer'

/** The value that a reference within the document points at. */
export function resolveLocalPointer(reference: string, root: unknown): unknown {
  const keys = localKeys(reference)
  return keys && valueAt(root, keys)
}

/** The keys of a reference within the document; nothing for any other reference, or one that is not well formed. */
export function localKeys(reference: string): string[] | undefined {
  if (reference === '#') return []
  if (!reference.startsWith('#/')) return undefined
  try {
    return pointerKeys(decodeURIComponent(reference.slice(1)))
  } catch {
    return undefined
  }
}
