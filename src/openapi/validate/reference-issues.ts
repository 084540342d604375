import type { JsonObject } from '../../base/record'
import { allowsReference, type ReferenceContext, referenceContext } from '../references/context'
import { resolveReference } from '../references/resolve-reference'
import type { ValidationIssue } from './issue'

/** The references that lead nowhere, each once. The document must be a finite tree. */
export function referenceIssues(document: JsonObject): ValidationIssue[] {
  const references = new Set<unknown>()
  const collect = (value: object, context: ReferenceContext) => {
    for (const key in value) {
      const member = (value as JsonObject)[key]
      if (key === '$ref' && allowsReference(context)) references.add(member)
      if (typeof member !== 'object' || member === null) continue
      const inner = referenceContext(context, key, member)
      if (inner !== 'literal') collect(member, inner)
    }
  }
  collect(document, 'document')
  return [...references].flatMap((reference) => {
    const resolution = resolveReference(reference, document)
    return 'issue' in resolution ? [resolution.issue] : []
  })
}
