import { isRecord, type JsonObject, listOf, recordOf } from '../../base/record'
import { ownMember, setMember } from '../../openapi/document'
import { incompleteMark } from './complete-schema'
import { referredSchema } from './named-schemas'
import { refinedParts } from './refined-parts'

/** Stands on a schema that a model has written. */
export const inferredMark = 'x-ai-inferred'

/** `{ "not": {} }`, which nothing can be: a model says so of what is not there. */
export const isNothing = (schema: unknown): boolean =>
  schema === false || (isRecord(schema) && isRecord(schema.not) && Object.keys(schema.not).length === 0)

/** `anyOf: [{ required: ['id'] }, { required: ['name'] }]` has no other alternatives of a type. */
const saysWhatIsNeeded = (schema: JsonObject): boolean =>
  alternativesOf(schema).length > 0 &&
  alternativesOf(schema).every((one) => Object.keys(one).every((name) => name === 'required'))

/** A schema without the fields that it takes out: where nothing is known there are none. */
function withoutNothing(said: unknown): unknown {
  if (Array.isArray(said)) return said.map(withoutNothing)
  if (!isRecord(said)) return said
  const fieldsOf = (fields: unknown) =>
    Object.entries(recordOf(fields)).flatMap(([name, one]) =>
      isNothing(one) ? [] : [[name, withoutNothing(one)]],
    )
  return Object.fromEntries(
    Object.entries(said).map(([word, part]) => [
      word,
      word === 'properties' ? Object.fromEntries(fieldsOf(part)) : withoutNothing(part),
    ]),
  )
}

/** `display_order` and `displayOrder` */
const plainName = (name: string): string => name.replace(/[_-]/g, '').toLowerCase()

const deepest = 20
/** More than any amount of common fields. */
const decisive = 1000

const onlyValue = (schema: JsonObject): unknown =>
  'const' in schema ? schema.const : listOf(schema.enum).length === 1 ? listOf(schema.enum)[0] : undefined

const isPlain = (kind: unknown): boolean => /^(?:string|number|boolean)$/.test(String(kind))

const mayBe = ({ type }: JsonObject, kind: string): boolean =>
  type === undefined || type === kind || listOf(type).includes(kind)

const alternativesOf = (schema: unknown): JsonObject[] =>
  listOf(recordOf(schema).anyOf ?? recordOf(schema).oneOf).map(recordOf)

/** `type: ['object', 'null']` without its null. */
function withoutNull({ type, ...schema }: JsonObject): JsonObject {
  const [kind, ...others] = listOf(type).filter((one) => one !== 'null')
  return kind === undefined
    ? { ...schema, ...(type !== undefined && { type }) }
    : { ...schema, type: others.length > 0 ? [kind, ...others] : kind }
}

/** What is said of a value beside what it can be. */
const wordsOf = (schema: JsonObject): JsonObject =>
  Object.fromEntries(
    Object.entries(schema).filter(([name]) =>
      /^(?:title|description|examples?|deprecated|readOnly|writeOnly)$/.test(name),
    ),
  )

/** The same, for where it turns out to be of another type: its examples are none of that. */
function wordsFor(own: JsonObject, { type }: JsonObject): JsonObject {
  const { example, examples, ...words } = wordsOf(own)
  const isStill = [own.type ?? []].flat().some((kind) => [type ?? kind].flat().includes(kind))
  return isStill || own.type === undefined ? wordsOf(own) : words
}

/** What a model has written about a schema, put together with what is known of it. */
export class ProposedSchemas {
  /** @param components the schemas that others refer to, by their names */
  constructor(private readonly components: unknown = {}) {}

  /** The schema with what is proposed for it. */
  inferred(known: unknown, wanted: JsonObject): JsonObject {
    return { ...this.#merged(known, recordOf(this.#withoutLost(wanted))), [inferredMark]: true }
  }

  /** Models also refer to types that they have only seen in code: what these are stays open. */
  #withoutLost(said: unknown): unknown {
    if (Array.isArray(said)) return said.map((one) => this.#withoutLost(one))
    if (!isRecord(said)) return said
    const name = typeof said.$ref === 'string' ? referredSchema(said.$ref) : undefined
    if (name !== undefined && ownMember(this.components, name) === undefined) return {}
    return Object.fromEntries(Object.entries(said).map(([word, part]) => [word, this.#withoutLost(part)]))
  }

  /** What is proposed wins; what it does not mention stays, be it said here or where a reference leads. */
  #merged(known: unknown, wanted: JsonObject): JsonObject {
    if (Object.keys(wanted).length === 0) return recordOf(known)
    const { $ref, ...beside } = wanted
    // `{ $ref: '…/Pet', properties: { name: … } }`
    if ($ref !== undefined && Object.keys(beside).length > Object.keys(wordsOf(beside)).length)
      return this.#merged({ $ref }, beside)
    if (this.#confirms(wanted, known)) return this.#neverNull(known)
    if (saysWhatIsNeeded(wanted)) {
      const { anyOf, oneOf, ...rest } = wanted
      return { ...(anyOf ? { anyOf } : { oneOf }), ...this.#merged(known, rest) }
    }
    const whole = recordOf(this.#resolved(known))
    const hasParts = isRecord(whole.properties) || isRecord(whole.items) || Array.isArray(whole.allOf)
    // Something that may also be null, or else: `anyOf: [{ properties: … }, { type: 'null' }]`
    const choices = alternativesOf(whole).length > 0 || !hasParts ? alternativesOf(whole) : [whole]
    const all = choices.filter(({ type }) => type !== 'null').map(withoutNull)
    const sent = alternativesOf(wanted)
    if (all.length > 0 && sent.length > 0) {
      const { anyOf: _, oneOf: __, ...rest } = wanted
      const word = 'oneOf' in wanted ? 'oneOf' : 'anyOf'
      const isFlat = sent.every((one) => alternativesOf(one).length === 0)
      const merged = this.#mergedEach(isFlat ? this.#flat(all) : all, sent)
      const whatItIs = merged.length === 1 ? merged[0] : { [word]: merged }
      return { ...whatItIs, ...wordsOf(whole), ...rest }
    }
    // `type: 'object'` says that it is never null.
    const [only] = all
    if (only && all.length === 1 && choices.length > 1 && typeof wanted.type === 'string')
      return { ...this.#merged(only, wanted), ...wordsOf(whole), ...wordsOf(wanted) }
    const { [incompleteMark]: unknown, ...own } = this.#joined(known)
    const isOther = ['$ref', 'allOf', 'anyOf', 'oneOf', 'enum', 'const'].some((name) => name in wanted)
    const { additionalProperties: others } = wanted
    if (isRecord(own.additionalProperties) && isRecord(others) && !isOther) {
      const { additionalProperties: _, ...rest } = wanted
      return {
        ...this.#merged(own, rest),
        additionalProperties: this.#merged(own.additionalProperties, others),
      }
    }
    // An object with any keys takes the place of one whose fields are all known.
    const isMap = isRecord(others) && !wanted.properties && unknown === undefined
    if (!isOther && !isMap && isRecord(own.properties) && mayBe(wanted, 'object')) {
      return this.#withProperties(own, wanted)
    }
    for (const word of ['anyOf', 'oneOf', 'allOf']) {
      const all = listOf(own[word])
      const isWhole = this.saysAll(wanted) && all.every((one) => this.#isWithin(one, wanted))
      // `{ anyOf: [{ type: 'object' }, { type: 'array', items: {} }] }` of an unknown type are no more than guesses.
      const isGuess = listOf(unknown).includes('type') && all.every((one) => this.#fit(one, wanted) === 0)
      const among =
        isOther || isWhole || isGuess
          ? undefined
          : this.#among(all, wanted, word === 'allOf' ? all[0] : undefined)
      if (among) return { ...own, [word]: among }
    }
    if (!isOther && isRecord(own.items) && isRecord(wanted.items) && mayBe(wanted, 'array')) {
      // `[]` in one branch says nothing of a list that has items elsewhere.
      const { maxItems, ...rest } = own
      const kept = maxItems === 0 ? rest : own
      return { ...kept, ...wanted, items: this.#merged(own.items, wanted.items) }
    }
    if ('$ref' in wanted) return wanted
    return {
      ...wordsFor(own, wanted),
      ...(isRecord(wanted.properties) && { type: 'object' }),
      ...(isRecord(wanted.items) && { type: 'array' }),
      ...recordOf(withoutNothing(wanted)),
    }
  }

  /** `{ type: 'array' }` says nothing new of a list whose items are known. */
  #confirms({ type, ...said }: JsonObject, known: unknown): boolean {
    if (!/^(?:array|object)$/.test(String(type)) || Object.keys(said).length > 0) return false
    const own = recordOf(this.#resolved(known))
    const all = [...listOf(own.anyOf), ...listOf(own.oneOf), ...listOf(own.allOf)]
    return all.length > 0
      ? all.every((one) => recordOf(one).type === 'null' || this.#confirms({ type }, one))
      : isRecord(type === 'array' ? own.items : (own.properties ?? own.additionalProperties))
  }

  /** What is known, without its null. */
  #neverNull(known: unknown): JsonObject {
    const whole = recordOf(this.#resolved(known))
    if (listOf(whole.type).includes('null')) return withoutNull(whole)
    const word = whole.anyOf ? 'anyOf' : 'oneOf'
    const all = alternativesOf(whole)
    const others = all.filter(({ type }) => type !== 'null')
    if (others.length === all.length) return recordOf(known)
    const { [word]: _, ...rest } = whole
    return others.length === 1 ? { ...others[0], ...rest } : { ...whole, [word]: others }
  }

  /** The schema itself; for one that is put together of others, that of all their fields. */
  #joined(schema: unknown): JsonObject {
    const { allOf, ...own } = recordOf(this.#resolved(schema))
    const parts = listOf(allOf).map((one) => this.#joined(one))
    if (parts.length === 0 || !parts.every(({ properties }) => isRecord(properties)))
      return { ...own, ...(allOf !== undefined && { allOf }) }
    const all = [...parts, own]
    const required = new Set(all.flatMap((one) => listOf(one.required)))
    return {
      ...Object.assign({}, ...all),
      properties: Object.assign({}, ...all.map(({ properties }) => properties)),
      ...(required.size > 0 && { required: [...required] }),
    }
  }

  /** `anyOf: [{ anyOf: [cat, dog] }, bird]` has three alternatives. */
  #flat(all: readonly JsonObject[], depth = 0): JsonObject[] {
    return all.flatMap((one) => {
      const inner = alternativesOf(this.#resolved(one)).filter(({ type }) => type !== 'null')
      return inner.length > 0 && depth < deepest ? this.#flat(inner.map(withoutNull), depth + 1) : [one]
    })
  }

  /** Proposed alternatives, each with what is known of the one that it speaks of: no two speak of the same. */
  #mergedEach(all: readonly JsonObject[], sent: readonly JsonObject[]): JsonObject[] {
    const others = sent.filter(({ type }) => type !== 'null')
    // A single one is meant by whatever isn't surely something else.
    const least = all.length === 1 && others.length === 1 ? -1 : 0
    const fits = others
      .flatMap((wanted) => all.map((known) => ({ wanted, known, fit: this.#nearness(known, wanted) })))
      .filter(({ fit }) => fit > least)
      .sort((one, other) => other.fit - one.fit)
    const meant = new Map<JsonObject, JsonObject>()
    const left = new Set(all)
    for (const { wanted, known } of fits)
      if (!meant.has(wanted) && left.delete(known)) meant.set(wanted, known)
    return sent.map((one) => (one.type === 'null' ? one : this.#merged(meant.get(one), one)))
  }

  /** Of two that have all of a proposal, the one with less else is nearer. */
  #nearness(known: JsonObject, wanted: JsonObject): number {
    const fields = recordOf(wanted.properties)
    const others = Object.keys(recordOf(recordOf(this.#resolved(known)).properties))
    return this.#fit(known, wanted) - others.filter((name) => !(name in fields)).length / 1000
  }

  /**
   * Alternatives, each with what is proposed for it; nothing where a proposal has no place in any.
   *
   * @param other takes what has a place in none
   */
  #among(all: readonly unknown[], wanted: JsonObject, other?: unknown): unknown[] | undefined {
    const { properties, required, ...rest } = wanted
    /** Those in which most of it has a place. */
    const placesOf = (part: JsonObject): unknown[] => {
      const fits = all.map((one) => this.#fit(one, part))
      const best = Math.max(...fits)
      return best > 0 ? all.filter((_, at) => fits[at] === best) : []
    }
    const [main = all.find((one) => recordOf(one).type !== 'null' && !this.saysAll(one)) ?? other] =
      placesOf(wanted)
    if (main === undefined || !(properties ?? wanted.items)) return undefined
    const parts = Object.entries(recordOf(properties)).map(([name, schema]) => {
      const open = all.filter((one) => this.#isOpenAt(one, name))
      const places = open.length > 0 ? open : placesOf({ properties: { [name]: schema } })
      return { name, schema, places: places.length > 0 ? places : [main] }
    })
    return all.map((one) => {
      const own = parts.filter(({ places }) => places.includes(one))
      if (own.length === 0) return wanted.items && one === main ? this.#merged(one, wanted) : one
      const needed = listOf(required).filter((name) => own.some((part) => part.name === name))
      return this.#merged(one, {
        ...rest,
        properties: Object.fromEntries(own.map(({ name, schema }) => [name, schema])),
        ...(required !== undefined && { required: needed }),
      })
    })
  }

  #isOpenAt(schema: unknown, name: string): boolean {
    const { properties, anyOf, oneOf } = this.#joined(schema)
    const known = ownMember(properties, name)
    return (
      (known !== undefined && !this.saysAll(known)) ||
      [...listOf(anyOf), ...listOf(oneOf)].some((one) => this.#isOpenAt(one, name))
    )
  }

  /** Whether a proposal also says all that is known: then it can stand for that. */
  #isWithin(known: unknown, said: unknown, depth = 0): boolean {
    const [own, wanted] = [known, said].map((one) => this.#joined(one))
    if (depth > deepest || !own || !wanted) return false
    const all = ['anyOf', 'oneOf', 'allOf'].flatMap((name) => listOf(own[name]))
    if (all.length > 0) return all.every((one) => this.#isWithin(one, said, depth + 1))
    const [is, meant] = [onlyValue(own), onlyValue(wanted)]
    if (is !== undefined && meant !== undefined && is !== meant) return false
    const kindsOf = ({ type, properties }: JsonObject) => {
      const kinds = [type ?? (properties && 'object')]
        .flat()
        .map((kind) => (kind === 'integer' ? 'number' : kind))
      // Of a field, another type is a correction.
      return depth > 0 && kinds.some(isPlain) ? ['plain'] : kinds.filter((kind) => kind !== undefined)
    }
    const mayBeSaid = kindsOf(wanted)
    const isWithin = (one: unknown, other: unknown) =>
      other !== undefined && (isNothing(other) || this.#isWithin(one, other, depth + 1))
    return (
      kindsOf(own).every((kind) => mayBeSaid.includes(kind)) &&
      Object.entries(recordOf(own.properties)).every(([name, one]) =>
        isWithin(one, ownMember(wanted.properties, name)),
      ) &&
      ['items', 'additionalProperties'].every(
        (name) => Object.keys(recordOf(own[name])).length === 0 || isWithin(own[name], wanted[name]),
      )
    )
  }

  /** How many parts of a proposal a schema has a place for; one that is open there counts more. */
  #fit(said: unknown, wanted: JsonObject): number {
    const own = this.#joined(said)
    const alternatives = ['anyOf', 'oneOf', 'allOf'].flatMap((name) => listOf(own[name]))
    if (alternatives.length > 0) return Math.max(...alternatives.map((one) => this.#fit(one, wanted)))
    const within = (known: unknown, part: unknown) =>
      known === undefined
        ? 0
        : 1 + Number(!this.saysAll(known)) + this.#fit(known, recordOf(part)) + this.#alike(known, part)
    const known = recordOf(own.properties)
    return Object.entries(recordOf(wanted.properties)).reduce(
      (sum, [name, part]) => sum + within(ownMember(known, name), part),
      wanted.items === undefined ? 0 : within(own.items, wanted.items),
    )
  }

  /** Of fields of the same name, the one of the same kind is meant; `type: 'cat'` stands in one alternative alone. */
  #alike(known: unknown, part: unknown): number {
    const [own, said] = [known, part].map((schema) => recordOf(this.#resolved(schema)))
    const [is, wanted] = [own, said].map((schema) => onlyValue(schema!))
    if (is !== undefined && wanted !== undefined) return is === wanted ? decisive : -decisive
    return String(own!.type) === String(said!.type) ? 0.1 : 0
  }

  #withProperties(own: JsonObject, wanted: JsonObject): JsonObject {
    const said = recordOf(wanted.properties)
    // Who writes a field in another way corrects its name.
    const known = recordOf(own.properties)
    const added = new Map(
      Object.keys(said).flatMap((name) => (Object.hasOwn(known, name) ? [] : [[plainName(name), name]])),
    )
    const nameOf = (name: string) => (name in said ? name : (added.get(plainName(name)) ?? name))
    const properties = Object.fromEntries(Object.entries(known).map(([name, one]) => [nameOf(name), one]))
    // Nothing beside these, where more was known: that others would be refused is another matter.
    const namesAll = wanted.additionalProperties === false && own.additionalProperties !== false
    if (namesAll) for (const name of Object.keys(properties)) if (!(name in said)) delete properties[name]
    for (const [name, schema] of Object.entries(said)) {
      if (isNothing(schema)) delete properties[name]
      else setMember(properties, name, isRecord(schema) ? this.#merged(properties[name], schema) : schema)
    }
    const isOther = (name: unknown) => !(String(name) in said)
    // A list that also names what the proposal does not describe is that of all fields.
    const isOfAll = listOf(wanted.required).some((name) => isOther(name) && String(name) in properties)
    const isNeeded = (name: unknown) =>
      isOther(name)
        ? !isOfAll && String(name) in properties
        : wanted.required === undefined && String(name) in properties
    const before = listOf(own.required).map((name) => nameOf(String(name)))
    const required = new Set([...before.filter(isNeeded), ...listOf(wanted.required)])
    const { required: _, ...rest } = { ...own, ...wanted }
    if (namesAll && Object.keys(properties).length > 0) delete rest.additionalProperties
    return { ...rest, properties, ...(required.size > 0 && { required: [...required] }) }
  }

  /**
   * Whether a schema leaves nothing open, nor does what it refers to.
   *
   * @param aside marks properties that do not count: a request brings none that are read-only
   */
  saysAll(said: unknown, aside: 'readOnly' | 'writeOnly' = 'writeOnly', seen = new Set<unknown>()): boolean {
    const schema = this.#resolved(said)
    // Types that all speak of each other would otherwise be looked at in every order: one open part decides anyway.
    if (seen.has(schema)) return true
    seen.add(schema)
    const isWhole = (part: unknown) => recordOf(part)[aside] === true || this.saysAll(part, aside, seen)
    return (
      isRecord(schema) &&
      Object.keys(schema).some(
        (name) => !/^(?:x-.*|description|title|examples?|default|readOnly|writeOnly|deprecated)$/.test(name),
      ) &&
      listOf(schema[incompleteMark]).length === 0 &&
      Object.values(recordOf(schema.properties)).every(isWhole) &&
      (Object.keys(recordOf(schema.additionalProperties)).length === 0 ||
        isWhole(schema.additionalProperties)) &&
      [...listOf(schema.anyOf), ...listOf(schema.oneOf)].every(isWhole) &&
      refinedParts(schema, (part) => this.#resolved(part)).every(isWhole) &&
      (schema.type !== 'array' || schema.maxItems === 0 || 'prefixItems' in schema || isWhole(schema.items))
    )
  }

  /** What a reference leads to; the reference itself where that is not known. */
  #resolved(schema: unknown): unknown {
    const { $ref } = recordOf(schema)
    const name = typeof $ref === 'string' ? referredSchema($ref) : undefined
    return (name !== undefined && ownMember(this.components, name)) || schema
  }
}
