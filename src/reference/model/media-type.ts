import { type JsonObject, recordOf } from '../../base/record'
import { type MediaType, ownMember } from '../../openapi/document'
import { followLocalRef } from './local-reference'
import { resolveViewSchema } from './schema-fields'

/** The entry that examples are made of: JSON where there is any, else the first. */
export function preferredMediaEntry(
  content: Record<string, MediaType> | undefined,
): [type: string, media: MediaType] | undefined {
  const entries = Object.entries(content ?? {})
  const [type, media] =
    entries.find(([type]) => type.toLowerCase().includes('application/json')) ?? entries[0] ?? []
  return type === undefined ? undefined : [type, recordOf(media)]
}

/** The schemas of a body, each with all media types that hold the same: JSON and XML mostly do. */
export function schemasByMediaType(
  content: Record<string, MediaType>,
  document: unknown,
): { types: string[]; schema: JsonObject }[] {
  const groups = new Map<string, { types: string[]; schema: JsonObject }>()
  for (const [type, entry] of Object.entries(content)) {
    const media = followLocalRef(document, entry)
    const schema = resolveViewSchema(ownMember(media, 'schema') ?? ownMember(media, 'itemSchema'), document)
    if (!schema) continue
    // How XML spells a field is no other field.
    const key = JSON.stringify(schema, (name, value) => (name === 'xml' ? undefined : value))
    const group = groups.get(key)
    if (group) group.types.push(type)
    else groups.set(key, { types: [type], schema })
  }
  return [...groups.values()]
}
