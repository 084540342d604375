/*
 * Builds the JSON schema that a serializer shows of an entity. `groupsIn` reads group names from a
 * context value, and `shownOf` takes such names, walks the parts that `partsOf` yields and keeps
 * those whose marks name one of the groups. A kept part becomes a property: a plain one gets the
 * schema of its type, a relation becomes an address or the result of a nested `shownOf`. The set
 * `around` goes down with that recursion, so that entities which point at each other end in an
 * address instead of a loop.
 */
import { type JsonObject, recordOf } from '../../../base/record'
import type { Field, Mark, Type, TypeCode } from '../../code'
import type { Tracing } from '../../program/natives'
import { itemsOf, type Located, oneOf, plainTextOf, type Value } from '../../program/values'
import { format, namedArgument } from '../../types/basics'
import { orNull, schemasOf, withoutNull } from '../../types/schemas'
import { classOf, Marks } from '../marks'

// `#[Groups(['order:read'])]` above a property: only answers of this group show it. Other entities are shown by their
// addresses, unless something of them is in the same group.

type Entity = Pick<Located<'type'>, 'code' | 'module'>

const address = format('iri-reference')
const isRelation = /^(?:ManyToOne|OneToOne|OneToMany|ManyToMany)$/

/** `['groups' => ['order:read']]`; undefined where that can't be read, and none where it says nothing of groups. */
export function groupsIn(context: Value | undefined): readonly string[] | undefined {
  const one = oneOf(context)
  if (!context) return []
  // An empty PHP array is read as a list, not as an object, so it counts as a context that says
  // nothing of groups.
  if (one.is !== 'object') return one.is === 'list' && one.items.length === 0 ? [] : undefined
  const said = one.members.get('groups')
  if (!said) return []
  // `'groups' => 'a'` and `'groups' => ['a']` both give `['a']`. One unreadable name, or an empty
  // list, makes the whole result undefined, because `shownOf` takes an empty list as "show
  // everything".
  const names = [plainTextOf(said) ?? itemsOf(said).map(plainTextOf)].flat()
  return names.length > 0 && !names.includes(undefined) ? names.map(String) : undefined
}

/** A property, or a method that stands for one. */
interface Part {
  name: string
  marks: readonly Mark[]
  type: Type | undefined
  from: Entity
}

function* partsOf(tracer: Tracing, { code, module }: Entity, depth = 0): Generator<Part> {
  const part = ({ name, marks, type }: Pick<Field, 'name' | 'marks' | 'type'>): Part => ({
    name,
    marks,
    type,
    from: { code, module },
  })
  for (const field of code.fields) if (!field.fixed) yield part(field)
  for (const { name, marks, returns } of code.methods) {
    // `getTotal` leaves `Total` and yields the part `total`; `getter` doesn't match, since a
    // capital letter must follow the prefix.
    const [, rest] = /^(?:get|is|has|can|set)([A-Z]\w*)$/.exec(name) ?? []
    const isMarked = marks.some((mark) => mark.name === 'Groups')
    if (rest && isMarked) yield part({ name: rest[0]!.toLowerCase() + rest.slice(1), marks, type: returns })
  }
  // Parts of the class itself come out before those of its bases, and a base yields its own
  // module, in which its types and marks have to be read. The depth limit ends a circle of bases.
  for (const type of code.bases) {
    const of = tracer.meanings.of({ type, module })
    if (of.is === 'defined' && of.code !== code && depth < 8) yield* partsOf(tracer, of, depth + 1)
  }
}

/** `#[NotBlank]`, and not for some requests alone: `#[NotBlank(groups: ['form'])]` */
const isAlwaysChecked = ({ name, args }: Mark): boolean =>
  /^Not(?:Blank|Null)$/.test(name) &&
  /"Default"|^undefined$/.test(JSON.stringify(namedArgument(args, 'groups')) ?? 'undefined')

/**
 * Gives the texts of all arguments, whether single or in lists; an unreadable one is dropped here,
 * while `groupsIn` gives up on it.
 */
const textsIn = (marks: Marks, mark: Mark | undefined): string[] =>
  (mark?.args ?? []).flatMap(({ value }) => {
    const one = marks.value({ name: '', args: [{ value }], line: 0 })
    return [plainTextOf(one) ?? itemsOf(one ?? { is: 'unknown' }).map(plainTextOf)]
      .flat()
      .flatMap((name) => name ?? [])
  })

const isIn = (marks: Marks, part: Part, groups: readonly string[]): boolean =>
  textsIn(
    marks,
    part.marks.find(({ name }) => name === 'Groups'),
  ).some((name) => groups.includes(name))

/** What an answer shows of an entity, or a request says of one; without groups, that is all. */
export function shownOf(
  tracer: Tracing,
  entity: Entity,
  groups: readonly string[],
  around: ReadonlySet<TypeCode> = new Set(),
): JsonObject {
  const schemas = schemasOf(tracer)
  const { code } = entity
  const whole = (type: Type, from: Entity) => schemas.ofType({ type, module: from.module })
  // Without groups, the schema of the whole class decides which parts are shown; with groups it
  // isn't needed and stays empty.
  const all =
    groups.length === 0 ? schemas.resolved(whole({ is: 'named', name: code.name, of: [] }, entity)) : {}
  const isShown = (marks: Marks, part: Part) =>
    groups.length === 0 ? Object.hasOwn(recordOf(all.properties), part.name) : isIn(marks, part, groups)
  const properties: Record<string, JsonObject> = {}
  const required: string[] = []
  for (const part of partsOf(tracer, entity)) {
    const marks = new Marks(tracer, part.from.module, part.from.code)
    if (Object.hasOwn(properties, part.name) || !isShown(marks, part)) continue
    const renamed = part.marks.find(({ name }) => name === 'SerializedName')
    const name = textsIn(marks, renamed)[0] ?? part.name
    const relation = part.marks.find((mark) => isRelation.test(mark.name))
    if (!relation) {
      // A property that is checked for every request can't be missing or null, so it becomes
      // required and its schema loses null.
      const isNeeded = part.marks.some(isAlwaysChecked)
      if (isNeeded) required.push(name)
      const shown = part.type ? whole(part.type, part.from) : {}
      properties[name] = isNeeded ? withoutNull(shown) : shown
      continue
    }
    const plain = part.type?.is === 'nullable' ? part.type.of : part.type
    // The class that the mark names comes first, as the type of a to-many property is usually a
    // collection that doesn't tell its items. Otherwise the declared type is used, with
    // `?Customer` already reduced to `Customer`.
    const target =
      classOf(tracer, marks.named(relation, 'targetEntity')) ??
      (plain ? classOf(tracer, tracer.instance({ type: plain, module: part.from.module })) : undefined)
    // A new set for each relation keeps siblings apart. Where an order shows its customer and the
    // customer its orders, the set already holds the order at the second step, so those orders are
    // written as addresses.
    const inner = new Set([...around, code])
    const isEmbedded =
      target !== undefined &&
      groups.length > 0 &&
      !inner.has(target.code) &&
      [...partsOf(tracer, target)].some((one) =>
        isIn(new Marks(tracer, one.from.module, one.from.code), one, groups),
      )
    const shown = isEmbedded ? shownOf(tracer, target, groups, inner) : address
    // A to-many relation is a list in any case, so a nullable type matters for the other relations
    // alone.
    if (/ToMany$/.test(relation.name)) properties[name] = { type: 'array', items: shown }
    else properties[name] = part.type?.is === 'nullable' ? orNull(shown) : shown
  }
  if (Object.keys(properties).length === 0) return { type: 'object' }
  return { type: 'object', properties, ...(required.length > 0 && { required }) }
}
