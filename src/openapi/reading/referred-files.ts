import { isRecord, type JsonObject, recordOf } from '../../base/record'
import type { OpenApiDocument } from '../document'
import { filesKey } from './other-files'

/** Files that a document refers to, made ready to stand within it. */
export interface ReferredFiles {
  /** What each reference is then, by how it is written. */
  references: Record<string, string>
  files: JsonObject
}

/** Where an entry leads to a file. */
const outerReference = (entry: unknown): string | undefined =>
  isRecord(entry) && typeof entry.$ref === 'string' && !/^(?:#|[a-z][a-z\d+.-]*:)/i.test(entry.$ref)
    ? entry.$ref
    : undefined

/**
 * The document with other references in it, as far as they lead to files and stand where people have them: in place of a
 * path, a webhook or a component. Examples are sent to servers: no other file of the user's may go there.
 */
function changeOuter(document: OpenApiDocument, change: (reference: string) => string): OpenApiDocument {
  const changedEntry = (entry: unknown): unknown => {
    const reference = outerReference(entry)
    return reference === undefined ? entry : { ...(entry as JsonObject), $ref: change(reference) }
  }
  const changedMembers = (shelf: unknown): unknown =>
    isRecord(shelf)
      ? Object.fromEntries(Object.entries(shelf).map(([name, entry]) => [name, changedEntry(entry)]))
      : shelf
  const changedShelves = (components: object) =>
    Object.fromEntries(
      Object.entries(components).map(([kind, shelf]) => [
        kind,
        kind === 'examples' ? shelf : changedMembers(shelf),
      ]),
    )
  return {
    ...document,
    ...(document.paths && { paths: changedMembers(document.paths) as typeof document.paths }),
    ...(document.webhooks && { webhooks: changedMembers(document.webhooks) as typeof document.webhooks }),
    ...(document.components && { components: changedShelves(document.components) }),
  }
}

export function outerReferences(document: OpenApiDocument): string[] {
  const { examples, ...components } = recordOf(document.components)
  // Asked after each pause in typing, and most documents have none: nothing is made anew for it.
  const shelves = [document.paths, document.webhooks, ...Object.values(components)].filter(isRecord)
  const references = shelves.flatMap((shelf) =>
    Object.values(shelf).flatMap((entry) => outerReference(entry) ?? []),
  )
  return [...new Set(references)]
}

export const withReferredFiles = (
  document: OpenApiDocument,
  { references, files }: ReferredFiles,
): OpenApiDocument => ({
  ...changeOuter(document, (reference) => references[reference] ?? reference),
  [filesKey]: files,
})
