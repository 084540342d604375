import type { JsonObject } from '../../base/record'
import { type MediaType, ownMember } from '../../openapi/document'
import { follow } from '../../openapi/references/resolve-reference'
import { resolveViewSchema } from './schema-fields'

interface BodySchema {
  types: string[]
  schema: JsonObject
  /** As it stands in the document: mostly a reference. */
  written: unknown
}

/** The schemas of a body, each with all media types that hold the same: JSON and XML mostly do. */
export function schemasByMediaType(content: Record<string, MediaType>, document: unknown): BodySchema[] {
  const groups = new Map<string, BodySchema>()
  for (const [type, entry] of Object.entries(content)) {
    const media = follow(entry, document)
    const written = ownMember(media, 'schema') ?? ownMember(media, 'itemSchema')
    const schema = resolveViewSchema(written, document)
    if (!schema) continue
    // How XML spells a field is no other field.
    const key = JSON.stringify(schema, (name, value) => (name === 'xml' ? undefined : value))
    const group = groups.get(key)
    if (group) group.types.push(type)
    else groups.set(key, { types: [type], schema, written })
  }
  return [...groups.values()]
}
