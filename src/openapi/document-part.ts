import { isRecord, isText, recordOf } from '../base/record'
import { type OpenApiDocument, ownMember } from './document'
import { namedSchemas } from './example-value/kinds'
import { valueAt } from './json-pointer'
import { filesKey } from './reading/other-files'
import { localKeys } from './references/local-reference'

/**
 * The document with these paths alone and, of what it defines once for many, only what they lead to: small enough to be
 * shown and compared at each key press.
 *
 * @param added what is about to stand there, and leads to more
 */
export function documentPart(
  document: OpenApiDocument,
  paths: readonly string[],
  added?: unknown,
): OpenApiDocument {
  const all = Object.entries(document.paths ?? {})
  const reached = reachedFrom([all.filter(([path]) => paths.includes(path)), added], document)
  // Some documents describe what they have twice in one of the paths that have it.
  const items = all.filter(([path, item]) => paths.includes(path) || reached.has(item))
  const onlyReached = (definitions: unknown) =>
    isRecord(definitions)
      ? Object.fromEntries(
          // "true" and "false" are schemas, too, and the same wherever they stand.
          Object.entries(definitions).filter(([, value]) => reached.has(value) || typeof value === 'boolean'),
        )
      : definitions

  const { webhooks: _, components, definitions, ...rest } = document
  return {
    ...rest,
    paths: Object.fromEntries(items),
    ...(components && {
      components: Object.fromEntries(
        // Operations name security schemes without a reference.
        Object.entries(components).map(([section, members]) => [
          section,
          section === 'securitySchemes' ? members : onlyReached(members),
        ]),
      ),
    }),
    ...(definitions !== undefined && { definitions: onlyReached(definitions) }),
  }
}

/** How many keys lead to one definition. */
const depths: Record<string, number> = { components: 3, definitions: 2, paths: 2, [filesKey]: 2 }

function reachedFrom(start: unknown, document: OpenApiDocument): Set<unknown> {
  const reached = new Set<unknown>()
  const left = [start]
  while (left.length > 0) {
    const value = left.pop()
    if (typeof value !== 'object' || value === null || reached.has(value)) continue
    reached.add(value)
    left.push(...Object.values(value))
    // A base schema may stand for any of those that build on it.
    if (ownMember(value, 'discriminator') !== undefined) left.push(...namedSchemas(document).heirsOf(value))
    const references = [ownMember(value, '$ref'), ownMember(value, '$dynamicRef')].filter(isText)
    // A name alone is that of a schema.
    const mapped = Object.values(recordOf(ownMember(ownMember(value, 'discriminator'), 'mapping')))
    for (const reference of [...references, ...mapped.filter(isText).filter((each) => each.includes('/'))]) {
      const keys = localKeys(document, reference)
      const depth = depths[keys?.[0] ?? '']
      if (keys && depth) left.push(valueAt(document, keys.slice(0, depth)))
    }
  }
  return reached
}
