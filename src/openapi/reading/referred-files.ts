import type { JsonObject } from '../../base/record'
import type { Steps } from '../../base/steps'
import type { OpenApiDocument } from '../document'
import { rememberSource } from '../parse-spec'
import { type ReferenceContext, referenceContext } from '../references/context'
import { changeReferences, filesKey, referencesIn } from './other-files'

/** Files that a document refers to, made ready to stand within it. */
export interface ReferredFiles {
  /** What each reference is then, by how it is written. */
  references: Record<string, string>
  files: JsonObject
}

const isOuter = (reference: string): boolean => !/^(?:#|[a-z][a-z\d+.-]*:|$)/i.test(reference)

/** By the part of a document that has them: an edit leaves all others the same objects. */
const known = new WeakMap<object, readonly string[]>()

/** The references to other files that a document has, wherever they stand. */
export function* outerReferences(
  part: object,
  context: ReferenceContext = 'document',
): Steps<readonly string[]> {
  const before = known.get(part)
  if (before) return before
  const found = new Set<string>()
  if (isShelf(context)) {
    for (const [key, member] of Object.entries(part)) {
      const inner = referenceContext(context, key, member)
      if (inner === 'literal' || typeof member !== 'object' || member === null) continue
      for (const reference of yield* outerReferences(member, inner)) found.add(reference)
    }
  } else {
    yield
    for (const reference of referencesIn(part, context)) if (isOuter(reference)) found.add(reference)
  }
  const references = [...found]
  known.set(part, references)
  return references
}

/** What holds parts: sections, paths, kinds of components and components. */
const isShelf = (context: ReferenceContext): boolean =>
  ['document', 'paths', 'components'].includes(context) || /[a-z]Map$/.test(context)

/** Only what has such references is gone through. To be called with a document whose references are known. */
export const withReferredFiles = (
  document: OpenApiDocument,
  { references, files }: ReferredFiles,
): OpenApiDocument => {
  const change = (part: unknown, context: ReferenceContext): unknown => {
    if (typeof part !== 'object' || part === null || known.get(part)?.length === 0) return part
    if (!isShelf(context))
      return changeReferences(part, context, (reference) => references[reference] ?? reference)
    return Object.fromEntries(
      Object.entries(part).map(([key, member]) => [
        key,
        change(member, referenceContext(context, key, member)),
      ]),
    )
  }
  const whole = { ...(change(document, 'document') as OpenApiDocument), [filesKey]: files }
  return rememberSource(whole, document)
}
