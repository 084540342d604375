import { isRecord, type JsonObject, listOf, recordOf, textOf } from '../../base/record'
import { ownMember } from '../document'
import { valueAt } from '../json-pointer'
import { dereference, isReference, type ReadReference } from '../references/resolve-reference'
import { schemaHome } from '../schema-home'

export interface KindReader {
  /** The schema that a value has to fit where this one is written. */
  schemaAt(written: unknown): unknown
  /** One that `heir` builds on by its "allOf": which other kinds there are is no matter of a kind. */
  baseAt(written: unknown, heir: unknown): unknown
  /**
   * What a discriminator demands of one of its kinds, as a schema; nothing where it can't tell it.
   *
   * @param discriminator else that of what the kind builds on
   */
  markOf(kind: unknown, discriminator?: unknown): JsonObject | undefined
  /** Whether a schema is such a demand. */
  isMark(schema: unknown): boolean
}

/**
 * Reads schemas with what their discriminators say: a field such as "kind" may say "cat" only where a cat stands. By
 * itself, JSON Schema knows nothing of that.
 */
export function kindReader(document: unknown, read: ReadReference): KindReader {
  const { nameOf, heirsOf, named } = namedSchemas(document)
  /** A mapping may well name what is nowhere to be found: then it tells nothing. */
  const mappedTo = (target: unknown) => dereference(named(textOf(target)), document)
  const told = new Map<JsonObject, JsonObject>()
  /** Schemas with their own kind told, and what these build on. */
  const kinds = new Set<unknown>()
  const bases = new Map<JsonObject, JsonObject>()
  const marks = new Set<unknown>()

  /** The schema and all that it builds on, the nearest first. */
  function lineOf(schema: unknown): JsonObject[] {
    const line = new Set<JsonObject>()
    const add = (written: unknown) => {
      const part = read(written)
      if (!isRecord(part) || line.has(part)) return
      line.add(part)
      listOf(part.allOf).forEach(add)
    }
    add(schema)
    return [...line]
  }

  /** What the field that tells kinds apart holds for this one. */
  function markOf(written: unknown, discriminator?: unknown): JsonObject | undefined {
    const schema = read(written)
    const { propertyName, mapping } = recordOf(
      discriminator ?? (isRecord(schema) ? discriminatorOf(schema) : undefined),
    )
    const field = textOf(propertyName)
    const name = nameOf(schema)
    const key =
      Object.entries(recordOf(mapping)).find(([, target]) => mappedTo(target) === schema)?.[0] ?? name
    if (!field || key === undefined) return undefined
    const [allowed] = lineOf(schema).flatMap(({ properties }) => {
      const property = recordOf(read(ownMember(properties, field)))
      if (Object.hasOwn(property, 'const')) return [[property.const]]
      return Array.isArray(property.enum) ? [property.enum] : []
    })
    const value = allowed ? allowed.find((each) => textOf(each).toLowerCase() === key.toLowerCase()) : key
    if (value === undefined) return undefined
    const mark = { required: [field], properties: { [field]: { const: value } } }
    marks.add(mark)
    return mark
  }

  const marked = (written: unknown, discriminator: JsonObject): unknown => {
    const mark = markOf(written, discriminator)
    return mark ? { allOf: [mark, written] } : written
  }

  /** The discriminator that knows a schema as one of its kinds. */
  function discriminatorOf(schema: JsonObject): JsonObject | undefined {
    const base = lineOf(schema).find(({ discriminator }) => isRecord(discriminator)) ?? {}
    const listed = listOf(base.oneOf ?? base.anyOf)
    const isKind = listed.length === 0 || listed.some((kind) => read(kind) === schema)
    return isKind ? (base.discriminator as JsonObject | undefined) : undefined
  }

  function withKinds(schema: JsonObject): JsonObject {
    const { discriminator, ...plain } = schema
    if (isRecord(discriminator)) {
      for (const key of ['oneOf', 'anyOf']) {
        const listed = listOf(schema[key])
        if (listed.length > 0) return { ...plain, [key]: listed.map((kind) => marked(kind, discriminator)) }
      }
      const mapped = Object.values(recordOf(discriminator.mapping))
      const isThere = (target: unknown) => !isReference(mappedTo(target))
      const heirs =
        mapped.length > 0 ? mapped.filter(isThere).map((target) => named(textOf(target))) : heirsOf(schema)
      const isOwn = heirs.length === 0 || heirs.some((heir) => read(heir) === schema)
      if (!isOwn) return { ...plain, anyOf: heirs.map((heir) => marked(heir, discriminator)) }
    }
    const known = discriminatorOf(schema)
    const mark = known && markOf(schema, known)
    if (!mark) return schema
    const kind = { ...plain, allOf: [mark, ...listOf(schema.allOf)] }
    kinds.add(kind)
    return kind
  }

  function schemaAt(written: unknown): unknown {
    const schema = read(written)
    if (!isRecord(schema)) return schema
    const known = told.get(schema) ?? withKinds(schema)
    told.set(schema, known).set(known, known)
    return known
  }

  function baseAt(written: unknown, heir: unknown): unknown {
    const base = read(written)
    if (!isRecord(base) || !kinds.has(heir)) return schemaAt(written)
    const { discriminator, ...plain } = base
    const { oneOf, anyOf, ...alone } = plain
    const known = bases.get(base) ?? (isRecord(discriminator) ? alone : plain)
    bases.set(base, known)
    kinds.add(known)
    return known
  }
  return { schemaAt, baseAt, markOf, isMark: (schema) => marks.has(schema) }
}

interface NamedSchemas {
  /** Makes a reference of a schema's name, or of what stands for one. */
  named(name: string): { $ref: string }
  nameOf(schema: unknown): string | undefined
  /** The schemas that build on this one. */
  heirsOf(base: unknown): readonly { $ref: string }[]
}

/** A large document has thousands, and each of its operations asks. */
const known = new WeakMap<object, NamedSchemas>()

/** What the document's schemas are called, and which build on which. */
export function namedSchemas(document: unknown): NamedSchemas {
  const before = isRecord(document) && known.get(document)
  if (before) return before
  const home = schemaHome(document)
  const named = (name: string) => ({ $ref: /[/#]/.test(name) ? name : `#/${home.join('/')}/${name}` })
  const names = new Map<unknown, string>()
  const heirs = new Map<unknown, { $ref: string }[]>()
  for (const [name, schema] of Object.entries(recordOf(valueAt(document, home)))) {
    names.set(dereference(schema, document), name)
    for (const part of listOf(ownMember(schema, 'allOf'))) {
      const base = dereference(part, document)
      heirs.set(base, [...(heirs.get(base) ?? []), named(name)])
    }
  }
  const found: NamedSchemas = {
    named,
    nameOf: (schema) => names.get(schema),
    heirsOf: (base) => heirs.get(base) ?? [],
  }
  if (isRecord(document)) known.set(document, found)
  return found
}
