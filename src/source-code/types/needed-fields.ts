/*
 * Turns the schema of a request body into a stricter one that requires the fields a handler
 * refuses to go without, at any depth. It walks schema and source type side by side: asNeeded
 * follows references, needing rewrites one object, and needingPart goes through lists and nullable
 * types back to asNeeded. Whatever needs no change comes back as the very same object, and callers
 * compare by identity to see this. The known map is shared by the whole walk.
 */
import { canonicalJson } from '../../base/canonical-json'
import { isRecord, type JsonObject, recordOf } from '../../base/record'
import type { Contract } from '../program/contract'
import type { Typed } from '../program/values'
import { withoutNull } from './combined'
import { emptyOwner } from './field-schemas'
import { askedIn, groupsIn, withGroups } from './given'
import { nameOfSchema } from './named-schemas'
import type { Schemas } from './schemas'
import { typeRules } from './type-rules'

/** What requests have to bring of types, by their references; undefined where that is nothing more. */
type Known = Map<string, JsonObject | undefined>

/** A schema as a request has it that the handler refuses without some fields of a type, or of one that this holds. */
export function asNeeded(
  schemas: Schemas,
  schema: JsonObject,
  typed: Typed,
  needed: Contract['needed'],
  known: Known = new Map(),
): JsonObject {
  const { $ref } = schema
  if (typeof $ref !== 'string') return needing(schemas, schema, typed, needed, known)
  // An undefined entry means unchanged or still in progress; both give back the plain reference,
  // so A holding B holding A stops at the second A.
  if (known.has($ref)) return known.get($ref) ?? schema
  // Types that hold each other end here.
  known.set($ref, undefined)
  const asked = needing(schemas, schema, typed, needed, known)
  if (asked !== schema) known.set($ref, asked)
  return asked
}

function needing(
  schemas: Schemas,
  schema: JsonObject,
  typed: Typed,
  needed: Contract['needed'],
  known: Known,
): JsonObject {
  const whole = schemas.resolved(schema)
  const { properties, description } = whole
  if (!isRecord(properties)) return schema
  const { language } = typed.module
  const names: string[] = []
  const within: Record<string, JsonObject> = {}
  for (const { fields, spelling, at } of schemas.fieldsOf(typed)) {
    for (const field of fields) {
      const property = typeRules[language].property(field, { ...emptyOwner, fields: [...fields] })
      const name = property && schemas.nameWritten(field, property, language, spelling)
      if (name === undefined || !isRecord(properties[name])) continue
      // The lookup goes by the field's name in the code, while names collects the written one,
      // which is the key in properties.
      const isNeeded = needed.get(fields)?.has(field.name)
      if (isNeeded) names.push(name)
      const bare = isNeeded ? withoutNull(properties[name]) : properties[name]
      // Compared by content, so that a field that never allowed null isn't counted as changed.
      if (isNeeded && canonicalJson(bare) !== canonicalJson(properties[name])) within[name] = bare
      // Starts from bare, so a nested change that overwrites the entry keeps null removed.
      const held = field.type && needingPart(schemas, bare, at(field.type), needed, known)
      if (held && held !== bare) within[name] = held
    }
  }
  if (names.length === 0 && Object.keys(within).length === 0) return schema
  const required = new Set([...askedIn(whole), ...names])
  // A field now required outright no longer needs its group entry.
  const groups = Object.entries(groupsIn(whole)).filter(([name]) => !names.includes(name))
  const own = {
    type: 'object',
    ...(description !== undefined && { description }),
    properties: { ...properties, ...within },
    required: Object.keys(properties).filter((name) => required.has(name)),
    ...withGroups(Object.fromEntries(groups)),
  }
  // The component gets a name of its own, as others may still refer to the original.
  return typeof schema.$ref === 'string' ? schemas.named(`${nameOfSchema(schema)}Input`, own) : own
}

/** The same for what a field holds, which may be a list. */
function needingPart(
  schemas: Schemas,
  schema: JsonObject,
  typed: Typed,
  needed: Contract['needed'],
  known: Known,
): JsonObject {
  const meaning = schemas.tracer.meanings.of(typed)
  if (meaning.is === 'form') {
    const { type } = meaning
    // Only the type is unwrapped here: for a list of Item the schema is still the array, and its
    // items are entered below.
    const inner =
      type.is === 'nullable' || type.is === 'list' ? { ...meaning.typed, type: type.of } : undefined
    return inner ? needingPart(schemas, schema, inner, needed, known) : schema
  }
  if (meaning.is === 'foreign')
    return meaning.of[0] ? needingPart(schemas, schema, meaning.of[0], needed, known) : schema
  const part = (one: JsonObject) => needingPart(schemas, one, typed, needed, known)
  if (isRecord(schema.items)) {
    const items = part(schema.items)
    return items === schema.items ? schema : { ...schema, items }
  }
  if (Array.isArray(schema.anyOf)) {
    const any = schema.anyOf.map(recordOf)
    // Each branch is tried with the same type; a bare null branch comes back as it is.
    const all = any.map(part)
    return all.every((one, at) => one === any[at]) ? schema : { ...schema, anyOf: all }
  }
  return typeof schema.$ref === 'string' ? asNeeded(schemas, schema, typed, needed, known) : schema
}
