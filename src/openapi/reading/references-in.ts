import type { JsonObject } from '../../base/record'
import { allowsReference, type ReferenceContext, referenceContext } from '../references/context'

/** Examples are sent to servers: a document must not have other files of the user's go there. */
const isFollowed = (reference: unknown, context: ReferenceContext): reference is string =>
  typeof reference === 'string' &&
  allowsReference(context) &&
  (context !== 'example' || reference.startsWith('#'))

/** The references that a value holds. */
export function referencesIn(
  value: unknown,
  context: ReferenceContext,
  found = new Set<string>(),
): Set<string> {
  if (context === 'literal' || typeof value !== 'object' || value === null) return found
  for (const key in value) {
    const member = (value as JsonObject)[key]
    if (key === '$ref' && isFollowed(member, context)) found.add(member)
    else if (typeof member === 'object') referencesIn(member, referenceContext(context, key, member), found)
  }
  return found
}

export type ChangeReference = (reference: string, context: ReferenceContext) => string

/** The value with other references in it; what has none stays the same object. */
export function changeReferences(
  value: unknown,
  context: ReferenceContext,
  change: ChangeReference,
): unknown {
  if (context === 'literal' || typeof value !== 'object' || value === null) return value
  const changed = Object.entries(value).map(([key, member]): [string, unknown] => [
    key,
    key === '$ref' && isFollowed(member, context)
      ? change(member, context)
      : changeReferences(member, referenceContext(context, key, member), change),
  ])
  if (changed.every(([key, member]) => member === (value as JsonObject)[key])) return value
  return Array.isArray(value) ? changed.map(([, member]) => member) : Object.fromEntries(changed)
}
