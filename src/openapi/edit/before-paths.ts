import type { OpenApiDocument } from '../document'

/** The document with a member of its own. A new one stands where people look for it: before the paths. */
export function withMemberBeforePaths<Name extends 'servers' | 'tags'>(
  document: OpenApiDocument,
  name: Name,
  value: OpenApiDocument[Name],
): OpenApiDocument {
  if (document[name] !== undefined || !document.paths) return { ...document, [name]: value }
  return Object.fromEntries(
    Object.entries(document).flatMap(([member, known]) =>
      member === 'paths'
        ? [
            [name, value],
            [member, known],
          ]
        : [[member, known]],
    ),
  )
}
