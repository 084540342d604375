import { canonicalJson } from '../../base/canonical-json'
import { isRecord, type JsonObject, listOf, recordOf } from '../../base/record'
import { type Field, named, type Type, type TypeCode } from '../code'
import type { Tracing } from '../program/natives'
import { Shape } from '../program/shape'
import { isVague } from '../program/vague'
import { type Typed, unknown, type Value } from '../program/values'
import { isAnything, markOf, respelled } from './basics'
import {
  calledWithin,
  joined,
  limited,
  mayBeEmpty,
  orEmptyText,
  orNull,
  withoutNull,
  withProperties,
} from './combined'
import { isLeftEmpty, isNullAtFirst } from './csharp-references'
import { enumeration } from './enumerations'
import { isFetched } from './fetched-rows'
import { isOwnField, isSerializer, isVagueField, valueSet, withConstants } from './field-values'
import { askedIn, withGiven, withGroups, withSent } from './given'
import { emptiedFields } from './go-emptied'
import { codesAbove } from './inheritance'
import { isEmpty, saysOnlyObject } from './left-open'
import { readsLongNumbers } from './long-numbers'
import { NamedSchemas } from './named-schemas'
import type { Habits, Property, Writing } from './rules'
import { typeRules } from './type-rules'

/** A field, and the type that it stands in. */
interface Place {
  field: Field
  property: Property
  owner: TypeCode
  at: (type: Type) => Typed
  language: keyof typeof typeRules
  depth: number
}

/** What a field holds: of some only the type is known, of others what they are set to. */
interface Data {
  typed: Typed | undefined
  value: Value | undefined
  shape: Shape | undefined
  isOpen: boolean
}

interface Shown {
  /** What the field itself says that it is written as. */
  own: JsonObject | undefined
  /** The whole of what it holds, and what of that is written. */
  held: JsonObject
  said: JsonObject
}

/** Writes JSON Schemas of the fields that a type has. */
export abstract class FieldSchemas extends NamedSchemas {
  /** Parts of one program may write the same types in different ways. */
  habits: Habits = {}
  /** Code out of sight writes these fields: what stands in them says nothing of that. */
  protected readonly writtenUnseen = new WeakSet<JsonObject>()
  /** A type is being described as requests bring it. */
  protected isOfRequest = false

  /** Names that the next type is written without. */
  protected leftOut: readonly unknown[] = []

  constructor(readonly tracer: Tracing) {
    super()
  }

  abstract ofType(typed: Typed, depth?: number): JsonObject
  abstract ofValue(value: Value | undefined, depth?: number): JsonObject

  nameWritten(
    field: Field,
    { name, isNamed }: Property,
    language: keyof typeof typeRules,
    spelling: string | undefined,
  ): string {
    const { usual } = typeRules[language]
    const own = usual?.(field.name) ?? field.name
    if (spelling !== undefined && name === own && !isNamed) return respelled(field.name, spelling)
    return (this.habits.lowersNamed && usual?.(name)) || name
  }

  protected object(
    owner: TypeCode,
    at: (type: Type) => Typed,
    language: keyof typeof typeRules,
    depth: number,
    spelling?: string,
  ): JsonObject {
    const properties: JsonObject = {}
    const required: string[] = []
    const given: string[] = []
    const groups: Record<string, readonly string[]> = {}
    const flat: JsonObject[] = []
    let more: unknown
    const { written } = typeRules[language]
    for (const one of written?.(owner, this.habits) ?? owner.fields) {
      const field = language === 'java' ? withConstants(this.tracer, one, owner, at) : one
      const property = typeRules[language].property(field, owner, this.isOfRequest)
      if (!property || (property.isRelated && !isFetched(this.tracer, field.name))) continue
      const place: Place = { field, property, owner, at, language, depth }
      const data = this.#dataIn(place)
      if (!data) continue
      const shown = this.#shownOf(place, data)
      // What is written as a text has no members.
      const flatOne = property.isFlat ? this.resolved(shown.said) : { type: 'string' }
      if (!/^(?:string|integer|number|boolean)$/.test(`${flatOne.type}`)) {
        const { additionalProperties: any } = flatOne
        if (any === undefined) flat.push(calledWithin(flatOne, property.around))
        else more = any
        continue
      }
      const { schema, whole, isLeftOut } = this.#written(place, data, shown)
      const name = this.nameWritten(field, property, language, spelling)
      properties[name] = schema
      const { typed, shape } = data
      if (shape ? !shape.isOptional : property.required && !isLeftOut && (typed || language !== 'python'))
        required.push(name)
      // Where a missing part isn't null, one that has to have something has to be there itself.
      const isAsked =
        shape !== undefined ||
        (!/^(?:python|csharp|java|javascript|rust)$/.test(language) &&
          askedIn(this.resolved(whole)).length > 0)
      if (property.isGiven && !isAsked) given.push(name)
      if (property.groups) groups[name] = property.groups
    }
    const own = {
      type: 'object',
      properties,
      ...(required.length > 0 && { required }),
      ...withGiven(given),
      ...withGroups(groups),
      ...(more !== undefined && { additionalProperties: more }),
    }
    if (flat.length === 0) return own
    return { ...joined([own, ...flat]), ...(more !== undefined && { additionalProperties: more }) }
  }

  /** What a field holds; undefined for one that is no data. */
  #dataIn({ field, owner, at, language }: Place): Data | undefined {
    const set = () => valueSet(this.tracer, field, at, owner)
    // `name: str = fields.Email()` is checked by what it is set to.
    const checking = language === 'python' && field.value?.is === 'call' ? set() : undefined
    const isField = checking?.is === 'outside' && checking.path === 'field'
    const isChecked = isField && !isVagueField(checking)
    const typed = isChecked ? undefined : field.type && at(field.type)
    if (typed && this.#isUnseen(typed)) return undefined
    const value = typed ? undefined : (checking ?? set())
    const shape = Shape.in(value ?? (isField ? checking : undefined))
    const isBare = language === 'python' && !typed && !shape
    // A field of Python without a type is data only if it says so itself.
    if (isBare && !isOwnField(field)) return undefined
    // What a field of its own kind takes is written in its code alone.
    return { typed, value, shape, isOpen: isBare && !isSerializer(field) }
  }

  /** What is written of a field, before anything is said of its limits and of null. */
  #shownOf({ field, property, owner, at, depth }: Place, { typed, value, isOpen }: Data): Shown {
    const isNumber = property.isLong && readsLongNumbers(this.tracer)
    const own =
      (isNumber ? undefined : property.instead) ??
      (property.method === undefined ? undefined : this.#givenBy(property.method, owner, at, field)) ??
      this.writtenIn(property.by, at, field.type?.is === 'nullable')
    const shown =
      own ??
      (typed ? this.#writtenAs(property.choices, typed, depth) : isOpen ? {} : this.ofValue(value, depth + 1))
    const isOpenType = isEmpty(shown) && !isAnything(shown)
    const held = property.held && isOpenType && !own ? this.ofType(at(property.held), depth + 1) : shown
    const said = property.without?.length ? this.#part(typed, held, property.without, depth) : held
    return { own, held, said }
  }

  #written(
    { field, property, owner, at, language, depth }: Place,
    { typed }: Data,
    { own, held, said }: Shown,
  ): { schema: JsonObject; whole: JsonObject; isLeftOut: boolean } {
    const plain = limited(said, property.schema)
    const isEmptyText = language === 'go' && property.isGiven && emptiedFields(this.tracer).has(field.name)
    const whole = isEmptyText ? orEmptyText(plain, this.resolved(plain)) : plain
    const isNullable = property.isNullable || (typed && isNullAtFirst(this.tracer, field, typed))
    const isEmptied = !isNullable && typed !== undefined && isLeftEmpty(this.tracer, owner, field, typed)
    const mayBeNull = isNullable || isEmptied
    const full = property.refusesNull ? withoutNull(whole) : mayBeNull ? orNull(whole) : whole
    const omits = property.omits ?? this.habits.omits ?? 'nothing'
    const bare = omits === 'nothing' ? full : withoutNull(full)
    // Whoever has nothing to send leaves it out.
    const isOnlyAnswered =
      (isEmptied || property.isNullable === 'answered') && bare === full && full !== whole
    const read =
      language === 'java' && !(own && !isEmpty(own))
        ? this.#read(property, field, at, whole, depth)
        : undefined
    const taken = read || property.isTakenWhole ? limited(read ?? held, property.schema) : whole
    const sent = property.isUnchecked && typed && !this.#isStored(typed) ? this.#unchecked(taken) : taken
    const schema = isOnlyAnswered || sent !== whole ? withSent(bare, sent) : bare
    if (property.by && own && isEmpty(own)) this.writtenUnseen.add(recordOf(schema))
    const isLeftOut =
      property.isGiven === true &&
      (omits === 'usual' ||
        (omits !== 'nothing' && Boolean(mayBeNull)) ||
        canonicalJson(bare) !== canonicalJson(full) ||
        (omits === 'empty' && mayBeEmpty(whole)))
    return { schema, whole, isLeftOut }
  }

  /** What requests bring of a property, where its class says more of that than of answers. */
  #read(
    { reader, taken }: Property,
    field: Field,
    at: (type: Type) => Typed,
    written: JsonObject,
    depth: number,
  ) {
    const type = taken ?? (isEmpty(written) ? field.type : undefined)
    const read = this.writtenIn(reader, at) ?? (type && this.ofType(at(type), depth + 1))
    // `setNotes(Notes notes)`, where that is a map of the program's own
    return read && saysOnlyObject(read) && isRecord(written.additionalProperties) ? undefined : read
  }

  /** The same, as a request may bring it where its fields aren't checked. */
  #unchecked(schema: JsonObject): JsonObject {
    if (schema.type === 'array') {
      const items = this.#unchecked(recordOf(schema.items))
      return items === schema.items ? schema : { ...schema, items }
    }
    return askedIn(this.resolved(schema)).length > 0 ? this.partial(schema) : schema
  }

  /** A store checks what it keeps. */
  #isStored(typed: Typed): boolean {
    const meaning = this.tracer.meanings.of(typed)
    if (meaning.is === 'foreign') return meaning.of.some((one) => this.#isStored(one))
    return meaning.is === 'defined' && markOf(meaning.code, 'Entity', 'Embeddable') !== undefined
  }

  /** `@field_serializer('at') def seconds(self, at): return at.timestamp()` */
  #givenBy(name: string, owner: TypeCode, at: (type: Type) => Typed, { type }: Field): JsonObject {
    const { module } = at({ is: 'unknown' })
    const code = owner.methods.find((one) => one.name === name)!
    const self = this.tracer.instance(at(named(owner.name)))
    const given = type && this.tracer.instance(at(type))
    const schema =
      code.returns && !isVague(code.returns)
        ? this.ofType(at(code.returns), 1)
        : this.ofValue(
            this.tracer.call({ is: 'function', code, scope: module.scope, self }, [given ?? unknown], module),
            1,
          )
    return isEmpty(schema) ? { 'x-discovery-incomplete': ['type'] } : schema
  }

  /** What a field holds without some members: a component of its own where it has one, as that may hold itself. */
  #part(typed: Typed | undefined, held: JsonObject, names: readonly unknown[], depth: number): JsonObject {
    if (!typed || !holdsReference(held)) return this.without(held, names)
    this.leftOut = names
    const part = this.ofType(typed, depth + 1)
    this.leftOut = []
    return part
  }

  /** The same without some members, also for each item of a list. */
  protected without(schema: JsonObject, names: readonly unknown[]): JsonObject {
    if (schema.type === 'array') return { ...schema, items: this.without(recordOf(schema.items), names) }
    const { properties, required, ...rest } = this.resolved(schema)
    const isKept = (name: unknown) => !names.includes(name)
    if (!isRecord(properties) || Object.keys(properties).every(isKept)) return schema
    return withProperties(
      { ...rest, properties },
      Object.entries(properties).filter(([name]) => isKept(name)),
      listOf(required).filter(isKept),
    )
  }

  protected writtenIn(
    by: Writing | undefined,
    at: (type: Type) => Typed,
    isNullable = false,
  ): JsonObject | undefined {
    const writer = by && this.tracer.meanings.of(at(by.type))
    const written =
      writer &&
      (writer.is === 'defined' ? by.as(writer.code, codesAbove(this.tracer, writer)) : (by.known ?? {}))
    const whole = written && by?.each ? by.each(written) : written
    return whole && isNullable ? orNull(whole) : whole
  }
  /** A field may write its choices in another way than all others of their type. */
  #writtenAs(choices: string | undefined, typed: Typed, depth: number): JsonObject {
    const meaning = choices === undefined ? undefined : this.tracer.meanings.of(typed)
    if (meaning?.is === 'form' && meaning.type.is === 'nullable')
      return orNull(this.#writtenAs(choices, { ...meaning.typed, type: meaning.type.of }, depth))
    return meaning?.is === 'defined' && meaning.code.sort === 'enum'
      ? enumeration(this, meaning, depth, { choices })
      : this.ofType(typed, depth + 1)
  }

  #isUnseen(typed: Typed): boolean {
    const { isUnseen } = typeRules[typed.module.language]
    const meaning = isUnseen && this.tracer.meanings.of(typed)
    return meaning?.is === 'defined' && isUnseen!(meaning.code)
  }
}

export const emptyOwner: TypeCode = {
  sort: 'interface',
  name: '',
  parameters: [],
  bases: [],
  fields: [],
  methods: [],
  inner: [],
  marks: [],
  line: 0,
  lastLine: 0,
}

/** `Car`, `List<Car>` */
const holdsReference = ({ $ref, items }: JsonObject): boolean =>
  $ref !== undefined || recordOf(items).$ref !== undefined
