/*
 * Works out the JSON schema of what a PHP serializer writes of an object, or accepts for it.
 * `serialized` goes down a traced value and replaces instances, while `shownOf` starts from a
 * class; for classes shown by their parts, both end in `objectOf`, which picks parts with
 * `isShown`, names them with `nameOf` and describes them with `schemaOf`. Related classes lead
 * back to `shownOf`, so the set `around` is handed down to stop at classes that hold themselves.
 * The `Context` goes along and says which groups count, which serializer writes, and whether the
 * data is sent or answered. Components and normalizers are kept per tracer.
 */
import type { JsonObject } from '../../../base/record'
import { named, type Type, type TypeCode } from '../../code'
import type { Property, Tracing } from '../../program/natives'
import { once } from '../../program/once'
import { isFalse, type Located, shaped, type Typed, text, unknown, type Value } from '../../program/values'
import { format, integer, respelled, string } from '../../types/basics'
import { orNull, withoutNull } from '../../types/combined'
import { withGiven } from '../../types/given'
import { isEmpty } from '../../types/left-open'
import { schemasOf } from '../../types/schemas'
import { classOf, Marks, methodOf } from '../marks'
import type { Context } from './symfony-contexts'
import { type Entity, hasMark, isAlwaysChecked, type Part, partsOf, textsIn } from './symfony-parts'

// Serializers write what getters give and what is public. `#[Groups(['order:read'])]` above a property shows it only in
// answers of this group.

const isRelation = /^(?:ManyToOne|OneToOne|OneToMany|ManyToMany)$/
/**
 * The schema of a related object that is written as a reference instead of being embedded.
 */
const address = format('iri-reference')

/** `AbstractNormalizer::GROUPS` */
export const serializerKeys: Record<string, Property> = Object.fromEntries(
  ['AbstractNormalizer', 'AbstractObjectNormalizer', 'ObjectNormalizer', 'DateTimeNormalizer'].map((type) => [
    `${type}.*`,
    (_, __, name) => text(name.toLowerCase()),
  ]),
)

/** How a serializer spells names that the program leaves to it. */
const spelling = once(({ program }: Tracing): string | undefined => {
  // One mention in any of the settings is enough for the whole program.
  const isSnake = [...program.settings.values()].some((text) =>
    /name_converter:\s*['"]?serializer\.name_converter\.camel_case_to_snake_case\b/.test(text),
  )
  return isSnake ? 'snake_case' : undefined
})

const spellingOfJms = once(({ program }: Tracing): string | undefined => {
  // Here the default is the other way round from `spelling`: names are in snake case unless the
  // settings ask for identical ones.
  const isSame = [...program.settings.values()].some((text) => /identical_property_naming/.test(text))
  return isSame ? undefined : 'snake_case'
})

/** Whether something is in one of the groups of an answer. */
const isIn = (tracer: Tracing, entity: Entity, part: Part, { groups, isOfJms }: Context): boolean =>
  hasMark(part, /^Groups$/)
    ? part.marks.some(
        (mark) =>
          mark.name === 'Groups' &&
          textsIn(tracer, entity, mark).some((name) => name === '*' || groups.includes(name)),
      )
    : isOfJms === true && groups.includes('Default')

/**
 * The checks go from the strongest to the weakest: a part that is ignored stays hidden even if its
 * group is asked for, and groups are looked at before the plain rule of readable and writable
 * parts.
 */
function isShown(tracer: Tracing, entity: Entity, part: Part, context: Context): boolean {
  const { groups, attributes, without, isSent, isEncoded, isOfJms } = context
  // `json_encode` knows nothing of marks, groups or getters; it writes public properties.
  if (isEncoded) return part.isPublic
  if (hasMark(part, /^(?:Ignore|Exclude)$/) || without?.includes(part.name)) return false
  // `#[ApiProperty(writable: false)]`
  const rule = part.marks.find(({ name }) => name === 'ApiProperty')
  // Only a value known to be false hides the part; a missing rule or one that can't be read leaves
  // it shown.
  if (isFalse(new Marks(tracer, entity.module).named(rule, isSent ? 'writable' : 'readable'))) return false
  // Without a list of attributes this compares `undefined` with `false`, so nothing is hidden.
  if (attributes?.includes(part.name) === false) return false
  // For JMS, a part that is excluded or is no field, such as a bare getter, needs
  // `VirtualProperty` or `Expose` to be shown.
  const isOut =
    isOfJms && !hasMark(part, /^(?:VirtualProperty|Expose)$/) && (part.isExcluded || !part.isField)
  if (isOut) return false
  // Once groups are given they decide alone: a part without `Groups` is left out, except for JMS
  // when `Default` is among the groups.
  if (groups.length > 0) return isIn(tracer, entity, part, context)
  return isOfJms || (isSent ? part.isWritten : part.isRead)
}

function nameOf(tracer: Tracing, entity: Entity, part: Part, { isEncoded, isOfJms }: Context): string {
  if (isEncoded) return part.name
  const renamed = part.marks.find(({ name }) => name === 'SerializedName')
  const style = (isOfJms ? spellingOfJms : spelling)(tracer)
  // A name given by `SerializedName` is taken as it stands and is not respelled; only the others
  // follow the style, so `createdAt` becomes `created_at` in snake case.
  return textsIn(tracer, entity, renamed)[0] ?? (style ? respelled(part.name, style) : part.name)
}

/** The components of classes, by what is said of how they are written. */
const components = once((): WeakMap<TypeCode, Map<string, JsonObject>> => new WeakMap())

/** What an answer shows of an object, or a request says of one. */
export function shownOf(
  tracer: Tracing,
  entity: Entity,
  context: Context,
  around: ReadonlySet<TypeCode> = new Set(),
): JsonObject {
  const { code } = entity
  // Files of settings may say which groups they are in.
  const isElsewhere =
    context.groups.length > 0 && !partsOf(tracer, entity).some((one) => hasMark(one, /^Groups$/))
  // An empty schema allows anything, which is all that can be said when groups are asked for and
  // no part carries one.
  if (isElsewhere) return {}
  // What holds itself is an address there.
  if (context.hasAddresses) return objectOf(tracer, entity, context, new Set([...around, code]))
  // Components are kept per class and then per context, since the same class looks different in
  // other groups. The branch with addresses above goes round this store, because its result
  // depends on `around`.
  const all = components(tracer).get(code) ?? new Map<string, JsonObject>()
  components(tracer).set(code, all)
  // `JSON.stringify` leaves out undefined members, so a context whose `attributes` were cleared
  // has the same key as one that never had them.
  const key = JSON.stringify(context)
  // `around` does not grow on this way, so for a class that holds itself the reference kept under
  // the key is what a nested call gets back.
  return (
    all.get(key) ??
    schemasOf(tracer).declared(
      code.name,
      (reference) => all.set(key, reference),
      () => objectOf(tracer, entity, context, around),
    )
  )
}

function objectOf(
  tracer: Tracing,
  entity: Entity,
  context: Context,
  around: ReadonlySet<TypeCode>,
): JsonObject {
  const { isSent, isOfJms, hasAddresses } = context
  // What the context says of nulls wins, and `false` counts as said; only if it says nothing does
  // JMS leave them out.
  const skipsNull = context.skipsNull ?? isOfJms
  // `attributes` and `without` name parts of the outermost object and must not filter nested ones;
  // groups go on downwards.
  const inner = { ...context, attributes: undefined, without: undefined }
  const properties: Record<string, JsonObject> = {}
  const required: string[] = []
  for (const part of partsOf(tracer, entity)) {
    if (!isShown(tracer, entity, part, context)) continue
    const name = nameOf(tracer, entity, part, context)
    const isChecked = part.marks.some(isAlwaysChecked)
    const said = schemaOf(tracer, entity, part, inner, around)
    // What the store knows has a key.
    const schema = (isSent ? isChecked : hasMark(part, /^Id$/)) ? withoutNull(said) : said
    const bare = withoutNull(schema)
    // The schemas differ only if null was allowed. With `skipsNull`, a nullable text is then
    // described as a plain text and left out of `required`, because the key is missing when the
    // value is null.
    const isGone = skipsNull && JSON.stringify(schema) !== JSON.stringify(bare)
    properties[name] = isGone ? bare : schema
    // A request requires what is checked, and also what is needed unless addresses are in use. An
    // answer requires each part that can't vanish.
    if (isSent ? isChecked || (part.isNeeded && !hasAddresses) : !isGone) required.push(name)
  }
  // Something else says what it shows in these groups.
  if (Object.keys(properties).length === 0) return context.groups.length > 0 ? {} : { type: 'object' }
  return {
    type: 'object',
    properties,
    ...(required.length > 0 && { required }),
    ...withGiven(isSent ? [] : required),
  }
}

function schemaOf(
  tracer: Tracing,
  entity: Entity,
  { marks, types, getter }: Part,
  context: Context,
  around: ReadonlySet<TypeCode>,
): JsonObject {
  // A relation is described by its target, as the declared type may be a mere collection.
  const relation = marks.find((mark) => isRelation.test(mark.name))
  if (!relation) {
    const all = types.map((typed) => schemaOfType(tracer, typed, context, around))
    // The first type that says something wins, then the first at all. The getter is called only if
    // there is no type.
    return all.find((one) => !isVague(one)) ?? all[0] ?? given(tracer, getter)
  }
  const said = new Marks(tracer, entity.module).named(relation, 'targetEntity')
  const plain = types.map(({ type, ...rest }) => ({ ...rest, type: type.is === 'nullable' ? type.of : type }))
  // `targetEntity` comes first; otherwise the declared types are tried, freed of their null, and
  // the first that leads to a class is taken.
  const target =
    classOf(tracer, said) ?? plain.map((typed) => classOf(tracer, tracer.instance(typed))).find(Boolean)
  const shown = target ? relatedTo(tracer, target, context, around) : context.hasAddresses ? address : {}
  // A relation to many is a list that is never null; only a single one may be.
  if (/ToMany$/.test(relation.name)) return { type: 'array', items: shown }
  return types.some(({ type }) => type.is === 'nullable') ? orNull(shown) : shown
}

/** `getOwnerName() { return $this->owner->getName(); }` has no type, and gives a text. */
function given(tracer: Tracing, getter: Located<'function'> | undefined): JsonObject {
  // Only plain texts, numbers and booleans are kept from the traced getter; any other result gives
  // `{}`.
  const value = getter && tracer.call(getter, [], getter.scope.module)
  const schema = value ? schemasOf(tracer).ofValue(value) : {}
  return /^(?:string|integer|number|boolean)$/.test(String(schema.type)) ? schema : {}
}

/** `getTags(): Collection` says less than the property. */
const isVague = (one: JsonObject): boolean => isEmpty(one) || (one.type === 'array' && isEmpty(one.items))

function relatedTo(
  tracer: Tracing,
  target: Entity,
  context: Context,
  around: ReadonlySet<TypeCode>,
): JsonObject {
  // With addresses in use, a resource is embedded only if one of its own parts is in the groups
  // asked for.
  const isEmbedded =
    !context.hasAddresses ||
    // What has no address of its own stands where it is used.
    target.code.marks.every(({ name }) => name !== 'ApiResource') ||
    (context.groups.length > 0 && partsOf(tracer, target).some((one) => isIn(tracer, target, one, context)))
  // A class that is already being described is written as an address, which ends the descent.
  return !isEmbedded || around.has(target.code) ? address : shownOf(tracer, target, context, around)
}

function schemaOfType(
  tracer: Tracing,
  typed: Typed,
  context: Context,
  around: ReadonlySet<TypeCode>,
): JsonObject {
  // Keeps all else that is known of the type, such as its module, and swaps only the type itself.
  const again = (type: Type) => schemaOfType(tracer, { ...typed, type }, context, around)
  const { type } = typed
  if (type.is === 'nullable') return orNull(again(type.of))
  if (type.is === 'list') return { type: 'array', items: again(type.of) }
  if (type.is === 'map') return { type: 'object', additionalProperties: again(type.of) }
  const meaning = tracer.meanings.of(typed)
  // The last type argument is that of the items: `Collection<int, Tag>` gives a list of `Tag`.
  if (meaning.is === 'foreign' && /Collection$/.test(meaning.name) && meaning.of.length > 0)
    return { type: 'array', items: schemaOfType(tracer, meaning.of.at(-1)!, context, around) }
  if (meaning.is === 'foreign' && context.isEncoded && isDate.test(meaning.name)) return encodedDate
  if (meaning.is !== 'defined' || !isShownByParts(tracer, meaning)) return schemasOf(tracer).ofType(typed)
  return around.has(meaning.code) ? address : shownOf(tracer, meaning, context, around)
}

const isDate = /^\\?DateTime(?:Immutable|Interface)?$/
/** `json_encode(new DateTime())` */
const encodedDate: JsonObject = {
  type: 'object',
  properties: { date: string, timezone_type: integer, timezone: string },
  required: ['date', 'timezone_type', 'timezone'],
}

/** Enumerations and classes that write themselves, or have a normalizer, show what those say. */
const isShownByParts = (tracer: Tracing, { code }: Entity): boolean =>
  code.sort === 'class' &&
  code.methods.every(({ name }) => name !== 'jsonSerialize') &&
  !normalizers(tracer).has(code.name)

/** The data of an answer as the serializer writes it; objects are unknown where the context can't be read. */
export function serialized(tracer: Tracing, value: Value, context: Context | undefined, depth = 0): Value {
  const again = (one: Value) => serialized(tracer, one, context, depth + 1)
  // Bounds the descent into nested values; below 20 levels they are returned as they are.
  if (depth > 20) return value
  if (value.is === 'either') return { ...value, of: value.of.map(again) }
  if (value.is === 'list') return { ...value, items: value.items.map(again) }
  // An object written out in the code, such as an array with keys, is kept and only its members
  // are replaced. One with a `type` is handled further down.
  if (value.is === 'object' && !value.type && !value.like)
    return {
      ...value,
      members: new Map([...value.members].map(([name, one]) => [name, again(one)])),
      ...(value.each && { each: again(value.each) }),
    }
  const typed = value.is === 'instance' ? value.typed : value.is === 'object' ? value.type : undefined
  if (!typed) return value
  const meaning = tracer.meanings.of(typed)
  if (meaning.is === 'foreign')
    return context?.isEncoded && isDate.test(meaning.name) ? shaped(encodedDate) : value
  // A normalizer of the program comes before the parts of the class, but `json_encode` does not
  // ask it.
  if (meaning.is === 'defined' && !context?.isEncoded) {
    const own = normalizers(tracer).get(meaning.code.name)
    if (own) return own()
  }
  if (meaning.is === 'defined' && !isShownByParts(tracer, meaning)) return value
  return context ? shaped(schemaOfType(tracer, typed, context, new Set())) : unknown
}

/** What `normalize()` gives for each type that `supportsNormalization()` looks for. */
const normalizers = once((tracer: Tracing): ReadonlyMap<string, () => Value> => {
  const { program } = tracer
  const found = new Map<string, () => Value>()
  for (const path of program.paths) {
    // Only files whose names end this way are looked at.
    const module = path.endsWith('Normalizer.php') ? program.module(path) : undefined
    for (const { code } of module?.types.values() ?? []) {
      const method = code.methods.find(({ name }) => name === 'normalize')
      if (!method) continue
      const source = program.excerpt(path, code.line, code.lastLine)
      // Nothing is called while the map is being built; `normalize()` is followed only when
      // somebody asks for this type.
      const follow = (of: string): Value => {
        const schema = method.returns
          ? schemasOf(tracer).ofType({ type: method.returns, module: module! })
          : {}
        // A return type such as `array` says too little, so the method is called with an instance
        // of the type. A telling one, such as `string`, is used directly.
        return isVague(schema) || schema.type === 'object' || schema.type === 'array'
          ? tracer.limited(5000, () =>
              tracer.call(
                methodOf(method, code, module!),
                [tracer.instance({ type: named(of), module: module! })],
                module!,
              ),
            )
          : shaped(schema)
      }
      // Each type tested in the class gets an entry under its last name: `$data instanceof
      // \App\Entity\Money` is found as `Money`. A later normalizer for the same name replaces an
      // earlier one.
      for (const [, name] of source.matchAll(/\binstanceof\s+\\?(?:\w+\\)*(\w+)/g))
        found.set(name!, () => follow(name!))
    }
  }
  return found
})

/** `BigNumber` of a package stands for all of its kinds; without a normalizer, they are texts. */
const ofNumber = (name: string) => (tracer: Tracing) => {
  // A normalizer for the exact kind comes before the one for `BigNumber`.
  const own = normalizers(tracer).get(name) ?? normalizers(tracer).get('BigNumber')
  return own ? schemasOf(tracer).ofValue(own()) : string
}

export const normalizedTypes: Record<string, (tracer: Tracing) => JsonObject> = Object.fromEntries(
  ['BigNumber', 'BigDecimal', 'BigInteger', 'BigRational'].map((name) => [name, ofNumber(name)]),
)
