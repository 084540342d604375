/*
 * Works out for each section of components which keys hold anything but word characters, dots and
 * hyphens. It then rebuilds the sections under the new keys and walks the whole document to carry
 * the change into references, discriminator mappings and security requirements. References are
 * still read against the document as given, where the old names exist. If no key needs a change,
 * the caller gets the same object back.
 */
import { isRecord, type JsonObject } from '../../base/record'
import { uniqueName } from '../../base/unique-name'
import { ownMember } from '../document'
import { fragmentTo } from '../json-pointer'
import { allowsReference } from '../references/context'
import { localKeys } from '../references/local-reference'
import { mapObjects } from './map-objects'
import { mapMembers } from './members'

/**
 * Up to 3.0, components go by any name ("Page«Pet»"): gives those that later versions refuse a new one, everywhere.
 * A schema keeps its old name as its title.
 */
export function withValidNames(document: JsonObject): JsonObject {
  const newNames = new Map(
    Object.entries(document.components ?? {}).map(([section, members]) => [section, validNames(members)]),
  )
  if ([...newNames.values()].every((names) => names.size === 0)) return document

  const rename = (section: string, name: string): string => newNames.get(section)?.get(name) ?? name
  const components = mapMembers(document.components, (members, section) =>
    Object.fromEntries(
      Object.entries(members).map(([name, member]) => {
        const newName = rename(section, name)
        const isTitled = section === 'schemas' && newName !== name && isRecord(member)
        // The old name comes first, so that a title which the schema already has wins over it.
        return [newName, isTitled ? { title: name, ...member } : member]
      }),
    ),
  )
  const redirect = (reference: unknown): unknown => {
    if (typeof reference !== 'string' || !reference.startsWith('#/components/')) return reference
    // Keys after the name stay: "#/components/schemas/Page«Pet»/properties/a" becomes
    // "#/components/schemas/Page_Pet/properties/a".
    const [root = '', section = '', name = '', ...rest] = localKeys(document, reference)!
    const newName = rename(section, name)
    return newName === name ? reference : `#${fragmentTo([root, section, newName, ...rest])}`
  }
  return mapObjects({ ...document, components }, (node, context) => {
    if (context === 'discriminator' && isRecord(node.mapping)) {
      // A schema's bare name does as well.
      const target = (value: unknown) =>
        redirect(typeof value === 'string' ? rename('schemas', value) : value)
      const mapping = Object.entries(node.mapping).map(([key, value]) => [key, target(value)])
      return { ...node, mapping: Object.fromEntries(mapping) }
    }
    // Requirements name their schemes by bare key, so looking at $ref alone would miss them.
    if (Array.isArray(node.security) && (context === 'object' || context === 'document')) {
      const schemes = (requirement: object) =>
        Object.entries(requirement).map(([name, scopes]) => [rename('securitySchemes', name), scopes])
      return { ...node, security: node.security.map((each) => Object.fromEntries(schemes(each))) }
    }
    const reference = allowsReference(context) ? ownMember(node, '$ref') : undefined
    const target = redirect(reference)
    return target === reference ? node : { ...node, $ref: target }
  })
}

/** New names by old ones, where these don't do. */
function validNames(section: unknown): Map<string, string> {
  const taken = new Set(Object.keys(section ?? {}))
  const newNames = new Map<string, string>()
  // Copied first, because looping over a Set also visits what is added meanwhile.
  for (const name of [...taken]) {
    if (/^[\w.-]+$/.test(name)) continue
    // "Page«Pet»" gives "Page_Pet_" and then "Page_Pet". A name such as "«»" ends up empty and
    // becomes "component".
    const base = name.replace(/[^\w.-]+/g, '_').replace(/^_|_$/g, '') || 'component'
    // Old and new names both count as taken: "A«B»" and "A<B>" shrink to the same "A_B", and the
    // second must not land on the first.
    const unique = uniqueName(base, (other) => taken.has(other))
    taken.add(unique)
    newNames.set(name, unique)
  }
  return newNames
}
