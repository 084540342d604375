import type { JsonObject } from '../../base/record'
import { allowsReference, type ReferenceContext, referenceContext } from '../references/context'
import { resolveReference } from '../references/resolve-reference'
import type { ValidationIssue } from './issue'

/** The references that lead nowhere, each once. The document must be a finite tree. */
export function referenceIssues(document: JsonObject): ValidationIssue[] {
  const references = new Set<unknown>()
  walkReferences(document, 'document', (reference) => references.add(reference))
  return [...references].flatMap((reference) => {
    const resolution = resolveReference(reference, document)
    return 'issue' in resolution ? [resolution.issue] : []
  })
}

/** Tells of each reference in a finite tree, and the keys that lead there; the list of keys is used again. */
export function walkReferences(
  value: object,
  context: ReferenceContext,
  found: (reference: unknown, keys: readonly string[]) => void,
  keys: string[] = [],
): void {
  for (const key in value) {
    const member = (value as JsonObject)[key]
    keys.push(key)
    if (key === '$ref' && allowsReference(context)) found(member, keys)
    if (typeof member === 'object' && member !== null) {
      const inner = referenceContext(context, key, member)
      if (inner !== 'literal') walkReferences(member, inner, found, keys)
    }
    keys.pop()
  }
}
