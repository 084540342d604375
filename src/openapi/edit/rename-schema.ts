import { fromMembers, membersOf } from '../../base/members'
import { isRecord, type JsonObject } from '../../base/record'
import { type OpenApiDocument, ownMember } from '../document'
import { fragmentTo, valueAt } from '../json-pointer'
import { allowsReference } from '../references/context'
import { localKeys } from '../references/local-reference'
import { schemaHome } from '../schema-home'
import { mapObjects } from '../upgrade/map-objects'

/** The document with another name for a schema, in its place and wherever the document refers to it. */
export function renameSchema(document: OpenApiDocument, from: string, to: string): OpenApiDocument {
  const home = schemaHome(document)
  const schemas = valueAt(document, home)
  if (!isRecord(schemas) || !Object.hasOwn(schemas, from)) throw new Error(`Schema "${from}" does not exist.`)
  if (Object.hasOwn(schemas, to)) throw new Error(`Schema "${to}" already exists.`)

  function redirect(reference: unknown): unknown {
    if (typeof reference !== 'string' || !reference.startsWith(`#/${home.join('/')}/`)) return reference
    const keys = localKeys(document, reference)
    return keys?.[home.length] === from ? `#${fragmentTo(keys.with(home.length, to))}` : reference
  }
  return mapObjects(document as JsonObject, (node, context, path) => {
    if (path.length === home.length && path.every((key, at) => key === home[at]))
      return fromMembers([...membersOf(node)].map(([name, schema]) => [name === from ? to : name, schema]))
    if (context === 'discriminator' && isRecord(node.mapping)) {
      // A schema's bare name does as well.
      const targets = [...membersOf(node.mapping)].map(
        ([value, target]) => [value, target === from ? to : redirect(target)] as const,
      )
      return { ...node, mapping: fromMembers(targets) }
    }
    const reference = allowsReference(context) ? ownMember(node, '$ref') : undefined
    const target = redirect(reference)
    return target === reference ? node : { ...node, $ref: target }
  }) as OpenApiDocument
}
