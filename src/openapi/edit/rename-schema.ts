/*
 * Renames a schema in a copy of the document and redirects what points to it. Both names are
 * checked first, then one walk over all objects renames the entry itself, the targets of
 * discriminator mappings and the references. Where a discriminator relied on the schema's name
 * without a mapping, the walk adds one, so that the data sent stays the same. The original schemas
 * remain at hand for following allOf under the old names.
 */
import { fromMembers, membersOf } from '../../base/members'
import { isRecord, type JsonObject, listOf, recordOf } from '../../base/record'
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
    // Compares a whole key, so renaming Pet leaves PetHouse alone. A reference that goes deeper
    // keeps its tail: in "#/components/schemas/Pet/properties/name" the key at index 2 is replaced
    // and the rest stays.
    return keys?.[home.length] === from ? `#${fragmentTo(keys.with(home.length, to))}` : reference
  }
  const [old, now] = [from, to].map((name) => `#${fragmentTo([...home, name])}`)
  /** Without a mapping a schema's name is what is sent: whoever reads or writes it goes on with the old one. */
  function keepSentName(schema: JsonObject, path: readonly string[]): JsonObject {
    const { discriminator } = schema
    if (!isRecord(discriminator)) return schema
    const mapping = recordOf(discriminator.mapping)
    const isMapped = Object.values(mapping).some((target) => target === to || target === now)
    // The lists are searched for the new reference, so this relies on nested objects having been
    // redirected before the schema around them.
    const isAlternative = [schema.oneOf, schema.anyOf].some((list) => refersTo(list, now!))
    // Counts for schemas directly under the home, as others have no name that an allOf could lead
    // to. It asks the original schemas, hence the old reference.
    const isChild =
      path.length === home.length + 1 && isMadeOf(schemas as JsonObject, old!, path.at(-1)!, home)
    // An entry for the old name that is there already is left as it is, whatever it points to.
    if (isMapped || !(isAlternative || isChild) || Object.hasOwn(mapping, from)) return schema
    return { ...schema, discriminator: { ...discriminator, mapping: { ...mapping, [from]: now } } }
  }
  return mapObjects(document as JsonObject, (node, context, path) => {
    // At the home the keys are schema names. The entry is exchanged within the list of members,
    // which keeps its position; deleting and adding it would move it to the end.
    if (path.length === home.length && path.every((key, at) => key === home[at]))
      return fromMembers([...membersOf(node)].map(([name, schema]) => [name === from ? to : name, schema]))
    if (context === 'discriminator' && isRecord(node.mapping)) {
      // A schema's bare name does as well.
      const targets = [...membersOf(node.mapping)].map(
        ([value, target]) => [value, target === from ? to : redirect(target)] as const,
      )
      return { ...node, mapping: fromMembers(targets) }
    }
    // In places that allow no reference, a member called $ref is plain data and keeps its text.
    const reference = allowsReference(context) ? ownMember(node, '$ref') : undefined
    const target = redirect(reference)
    if (target !== reference) return { ...node, $ref: target }
    return context === 'schema' ? keepSentName(node, path) : node
  }) as OpenApiDocument
}

const refersTo = (list: unknown, reference: string): boolean =>
  listOf(list).some((part) => isRecord(part) && part.$ref === reference)

/** Whether the schema with this reference is made of the named one, perhaps by way of others. */
function isMadeOf(
  schemas: JsonObject,
  reference: string,
  name: string,
  home: readonly string[],
  seen = new Set<string>(),
): boolean {
  // Schemas may refer to each other in a circle through allOf; without this the search would not
  // end.
  if (seen.has(reference)) return false
  seen.add(reference)
  const own = Object.keys(schemas).find((each) => `#${fragmentTo([...home, each])}` === reference)
  const parts = listOf(recordOf(schemas[own ?? '']).allOf).map((part) => recordOf(part).$ref)
  return parts.some(
    (part) =>
      typeof part === 'string' &&
      (part === `#${fragmentTo([...home, name])}` || isMadeOf(schemas, part, name, home, seen)),
  )
}
