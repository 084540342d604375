import { canonicalJson } from '../../base/canonical-json'
import { isRecord, type JsonObject, listOf, recordOf } from '../../base/record'
import { uniqueName } from '../../base/unique-name'
import { type Argument, type Field, named, type Type, type TypeCode } from '../code'
import type { LanguageId } from '../languages/languages'
import type { Contract } from '../program/contract'
import { basicSchema, heldBy, wrappedBy } from '../program/holding'
import { fieldsIn, type Meaning } from '../program/meanings'
import type { Derived, Tracing } from '../program/natives'
import { once } from '../program/once'
import { partlyKnown } from '../program/partly-known'
import { components, heldIfThere, maybeLacking, Shape, without } from '../program/shape'
import { isVague } from '../program/vague'
import type { Input } from '../program/values'
import {
  allOf,
  atLeastNothing,
  dataInText,
  hasHole,
  type Located,
  lacking,
  type Module,
  membersOf,
  oneOf,
  plainTextOf,
  type Row,
  Scope,
  type Typed,
  texts,
  unknown,
  unset,
  type Value,
} from '../program/values'
import { isTestFile } from '../test-files'
import { addedConverters } from './added-converters'
import { anything, isAnything, markOf, respelled, someFields, someObject } from './basics'
import { addsNoFields, isNullAtFirst, isReference } from './csharp-references'
import { isFetched } from './fetched-rows'
import { askedIn, givenIn, groupsIn, sentFor, withGiven, withGroups, withSent } from './given'
import { emptiedFields } from './go-emptied'
import { addsNoData, withOneRow } from './javascript'
import { holdsUnknown, isEmpty, saysOnlyObject } from './left-open'
import { readsLongNumbers } from './long-numbers'
import { choicesSent } from './protobuf-choices'
import { bringsNoFields, inheritedBy } from './python'
import type { Habits, Property, Writing } from './rules'
import { typeRules } from './type-rules'

const componentPrefix = '#/components/schemas/'
/** Types that hold each other without end, and no person wrote. */
const deepest = 40
/** So many types stand above another one. */
const mostAbove = 12
/** What these languages call a value of any kind. */
const anyValue: Partial<Record<LanguageId, RegExp>> = {
  // `T value`, where nothing says what that is
  java: /(?:^|\.)Object$|^[A-Z]$/,
  go: /^any$/,
}
/** `TaskStatus` of a package is written by its name, whatever choices there are. */
const isChoice =
  /(?:Status|State|Mode|Level|Kind|Severity|Operation|[A-Z]\w*\.Type|(?<!Media|Data|Java|Content|Mime|Logical|Column|Schema|Sql|Object|Return|Value|Generic|^)Type)$/
function isForeignChoice(name: string, { type, module }: Typed): boolean {
  if (module.language !== 'java' || type.is !== 'named' || !isChoice.test(name)) return false
  const [first = ''] = type.name.split('.')
  return /^[a-z]/.test(first) || module.code.imports.some(({ local }) => local === first)
}
/** What programs and the generators of their types call any JSON. */
const isAnyJson = /^(?:Input)?Json(?:Value)?$/
/** One of so many types could be anything. */
const mostKinds = 40
const fewKinds = 3
/** Types of packages that add nothing to what is written. */
const bringingNone: Partial<Record<LanguageId, RegExp>> = { csharp: addsNoFields, javascript: addsNoData }
/** A value with more parts than this is no single answer, but the sum of all that it may become. */
const mostParts = 1500
/** Steps that suffice to follow what a type shows of itself. */
const stepsOfType = 5000

/** What requests have to bring of types, by their references; undefined where that is nothing more. */
type Known = Map<string, JsonObject | undefined>

/** Java writes what can merely be gone through as an object. */
const isCollection = (type: Type) =>
  type.is === 'named' && /(?:List|Set|Collection|Queue|Deque)$/.test(type.name)

/** `type Nothing struct{}` is written as `{}`. */
const isForNothing = ({ code, module }: Meaning & { is: 'defined' }): boolean =>
  module.language === 'go' && code.sort === 'class' && code.bases.length + code.fields.length === 0

/** A type that builds on another. */
interface Below {
  type: Type
  module: Module
  name?: string
}

/** Writes JSON Schemas of types and values. Types with a name become components, each once. */
export class Schemas {
  readonly components = new Map<string, JsonObject>()
  /** Parts of one program may write the same types in different ways. */
  habits: Habits = {}
  /** The types that only the build of a program makes, by their names. */
  made: (name: string) => JsonObject | undefined = () => undefined
  readonly #names = new Map<string, string>()
  /** The schemas of values that are being written: a value may hold itself. */
  readonly #values = new Map<Value, { schema: JsonObject; parts: number }>()
  /** Code out of sight writes these fields: what stands in them says nothing of that. */
  readonly #writtenUnseen = new WeakSet<JsonObject>()
  /** The number of parts of the value that is being written. */
  #parts = 0
  /** The same of the type that is being written, without types that have a component of their own. */
  #words = 0

  /** A type is being described as requests bring it. */
  #isSent = false

  /** Names that the next type is written without. */
  #leftOut: readonly unknown[] = []

  /** Types whose own methods are being followed for what they write. */
  readonly #writing = new Set<TypeCode>()

  constructor(private readonly tracer: Tracing) {}

  /** A type as an address has it: what a program writes in its JSON instead of some types says nothing of that. */
  inAddress(typed: Typed): JsonObject {
    const said = this.ofType(typed)
    if (Object.keys(this.habits.instead ?? {}).length === 0) return said
    const plain = new Schemas(this.tracer)
    Object.assign(plain.habits, this.habits, { instead: {} })
    const schema = plain.ofType(typed)
    // What has a component of its own stays as it is.
    const isOwn = (one: unknown) => !/"\$ref"/.test(JSON.stringify(one))
    const { properties } = plain.resolved(schema)
    if (!properties) return isOwn(schema) ? schema : said
    const whole = this.resolved(said)
    const fields = Object.entries(recordOf(properties)).filter(([, one]) => isOwn(one))
    return { ...whole, properties: { ...recordOf(whole.properties), ...Object.fromEntries(fields) } }
  }

  ofType(typed: Typed, depth = 0): JsonObject {
    // `type JsonValue = JsonPrimitive | JsonValue[] | { [key: string]: JsonValue }`
    if (
      typed.module.language === 'javascript' &&
      typed.type.is === 'named' &&
      isAnyJson.test(typed.type.name)
    )
      return anything
    if (depth === 0) this.#words = 0
    if (depth > deepest || ++this.#words > mostParts) return {}
    const choices = this.habits.hasMessages ? choicesSent(this.tracer, typed) : undefined
    if (choices) return choices
    const meaning = this.tracer.meanings.of(typed)
    if (meaning.is === 'defined') return this.#ofOwnTypes(meaning, depth) ?? this.#component(meaning, depth)
    if (meaning.is === 'foreign') return this.#foreign(meaning, typed, depth)
    const { type } = meaning
    const part = (of: Type) => this.ofType({ ...meaning.typed, type: of }, depth + 1)
    switch (type.is) {
      case 'list':
        return { type: 'array', items: part(itemOf(type.of, meaning.typed.module)) }
      case 'map':
        return mapOf(part(itemOf(type.of, meaning.typed.module)))
      case 'object':
        return this.#object(
          { ...emptyOwner, fields: type.fields },
          (one) => ({ ...meaning.typed, type: one }),
          meaning.typed.module.language,
          depth,
        )
      case 'nullable': {
        // `T? Data`, where `T` is a flag, is that flag: only what is handed on as a reference may be null.
        const held = type.of.is === 'named' ? meaning.typed.bound?.get(type.of.name) : undefined
        const isValue = held && meaning.typed.module.language === 'csharp' && !isReference(this.tracer, held)
        return isValue ? part(type.of) : orNull(part(type.of))
      }
      case 'either':
        return choiceOf(type.of, part)
      case 'all':
        return joined(withoutMaps(type.of.map((one) => this.resolved(part(one)))))
      case 'tuple':
        return meaning.typed.module.language === 'csharp'
          ? this.#fieldsOfTuple(type.of.map(part))
          : { type: 'array', prefixItems: type.of.map(part) }
      case 'exactly':
        return { const: type.value }
      case 'of-value':
        return this.ofValue(this.tracer.evaluate(type.value, meaning.typed.module.scope), depth + 1)
      case 'part':
        return this.#partOf(type, meaning.typed, part)
      case 'unknown':
        // `Point<?>`
        return typed.module.language === 'java' ? { ...someObject } : {}
      case 'function':
        return {}
    }
  }

  /** The parts of `(int, string)` are fields, which aren't written everywhere. */
  #fieldsOfTuple(parts: readonly JsonObject[]): JsonObject {
    const { hasAllFields, isNewtonsoft, spelling } = this.habits
    const all = hasAllFields || isNewtonsoft ? parts : []
    const name = spelling === undefined ? 'item' : respelled('Item', spelling)
    const properties = Object.fromEntries(all.map((one, at) => [`${name}${at + 1}`, one]))
    return { type: 'object', properties, ...(all.length > 0 && { required: Object.keys(properties) }) }
  }

  #partOf(
    { of, name }: Extract<Type, { is: 'part' }>,
    typed: Typed,
    part: (of: Type) => JsonObject,
  ): JsonObject {
    if (of.is === 'of-value' && name === undefined) {
      const value = oneOf(this.tracer.evaluate(of.value, typed.module.scope))
      const all = value.is === 'list' ? value.items : [...membersOf(value).values()]
      const texts = all.map(plainTextOf)
      if (texts.length > 0 && !texts.includes(undefined)) return { type: 'string', enum: [...new Set(texts)] }
    }
    const { properties, items, additionalProperties } = this.resolved(part(of))
    if (name !== undefined) return recordOf(recordOf(properties)[name])
    return recordOf(items ?? additionalProperties)
  }

  /** `kind: Kind.Car` */
  #choiceNamed(typed: Typed): string | number | undefined {
    const [, of, name] = (typed.type.is === 'named' && /^(\w+)\.(\w+)$/.exec(typed.type.name)) || []
    const meaning = of ? this.tracer.meanings.of({ ...typed, type: named(of) }) : undefined
    if (meaning?.is !== 'defined' || meaning.code.sort !== 'enum') return undefined
    const field = meaning.code.fields.find((one) => one.name === name)
    return field && typeRules[meaning.module.language].choice(field, meaning.code, this.habits)
  }

  #foreign(meaning: Extract<Meaning, { is: 'foreign' }>, typed: Typed, depth: number): JsonObject {
    const { language } = typed.module
    const held = heldBy(meaning, language)
    const name = meaning.name.slice(meaning.name.lastIndexOf('.') + 1)
    if (/^(?:Omit|Pick|Partial|Exclude|Extract)$/.test(name) && meaning.of[0]) {
      return this.#cut(name, meaning.of[0], meaning.of[1], depth)
    }
    const wrap = wrappedBy(meaning)
    if (wrap && meaning.of[0]) {
      const inner = this.ofType(meaning.of[0], depth + 1)
      return this.named(name + nameOfSchema(inner), wrap(inner, this.habits.instead))
    }
    if (!held) {
      const chosen = language === 'javascript' ? this.#choiceNamed(typed) : undefined
      if (chosen !== undefined) return { const: chosen }
      const names = typeRules[language].choices?.[name]
      const spelling = this.habits.choices
      if (names && spelling === undefined) return { type: 'integer', enum: [...names.keys()] }
      if (names) return { type: 'string', enum: names.map((one) => respelled(one, spelling!)) }
      const instead = depth > 0 ? this.habits.instead?.[name] : undefined
      const basic =
        instead ??
        basicSchema(meaning.name, language) ??
        this.tracer.described(meaning.name, meaning.of) ??
        this.made(name)
      if (!basic && anyValue[language]?.test(meaning.name)) return { ...someObject }
      if (!basic && depth > 0 && isForeignChoice(meaning.name, typed)) return { type: 'string' }
      return basic ? { ...basic } : {}
    }
    // `tuple[int, str]`, but not `tuple[int, ...]`
    if (/^tuple$/i.test(name) && meaning.of.length > 1 && meaning.of.at(-1)!.type.is !== 'of-value')
      return { type: 'array', prefixItems: meaning.of.map((one) => this.ofType(one, depth + 1)) }
    const inner = this.ofType(held.of, depth + 1)
    const written = /(?:^|\.)Annotated$/.test(meaning.name) && this.#serialized(meaning.of, depth)
    if (written) return withSent(written, inner)
    if (held.as === 'list') return { type: 'array', items: inner }
    if (held.as === 'map' && language === 'python' && isEmpty(inner))
      return { ...someFields, additionalProperties: true }
    if (held.as === 'map') return mapOf(inner)
    return held.as === 'nullable' ? orNull(inner) : inner
  }

  /** `Annotated[datetime, PlainSerializer(seconds, return_type=int)]` */
  #serialized([held, ...marks]: readonly Typed[], depth: number): JsonObject | undefined {
    for (const { type, module } of marks) {
      const call = type.is === 'of-value' && type.value.is === 'call' ? type.value : undefined
      if (!call || !/"name":"(?:Plain|Wrap)Serializer"/.test(JSON.stringify(call.to))) continue
      const said = call.args.find(({ name }) => name === 'return_type')?.value
      const to = call.args.find(({ name }) => !name || name === 'func')?.value
      const written =
        said?.is === 'name'
          ? this.ofType({ type: named(said.name), module }, depth + 1)
          : this.ofValue(
              this.tracer.call(
                to ? this.tracer.evaluate(to, module.scope) : unknown,
                [held ? this.tracer.instance(held) : unknown],
                module,
              ),
              depth + 1,
            )
      return isEmpty(written) ? { 'x-discovery-incomplete': ['type'] } : written
    }
    return undefined
  }

  /** A row of a store, with the columns and the rows of other tables that a query asks for. */
  #row(typed: Typed, row: Row, depth: number): JsonObject {
    const schema = this.ofType(typed, depth + 1)
    const whole = this.resolved(schema)
    if (!isRecord(whole.properties) || depth > deepest) return schema
    const fields = new Map(Object.entries(whole.properties))
    const required = new Set(listOf(whole.required))
    for (const { fields: own, at } of this.#fieldsOf(typed))
      for (const field of own.map(withOneRow)) {
        const property = typeRules.javascript.property(field, emptyOwner)
        if (property?.isRelated === undefined) continue
        const asked = row.related.get(field.name) ?? (property.isRelated ? undefined : { related: new Map() })
        const held = asked && field.type && this.#heldRow(at(field.type), asked, depth + 1)
        if (held) fields.set(field.name, property.isNullable ? orNull(held) : held)
        else fields.delete(field.name)
        if (held) required.add(field.name)
      }
    if (row.isOfStatement)
      for (const [name, one] of fields)
        if (!required.has(name) && !isFilledByStore.test(name)) fields.set(name, orNull(recordOf(one)))
    const isChosen = (name: unknown) =>
      !row.columns || row.columns.has(String(name)) || row.related.has(String(name))
    const all = [...fields].filter(([name]) => isChosen(name))
    const own = withProperties(
      whole,
      all,
      [...required].filter((name) => fields.has(String(name)) && isChosen(name)),
    )
    if (canonicalJson(own) === canonicalJson(whole)) return schema
    return typeof schema.$ref === 'string' ? this.named(`${nameOfSchema(schema)}Row`, own) : own
  }

  /** The same for what a relation leads to: one, or many. */
  #heldRow(typed: Typed, row: Row, depth: number): JsonObject {
    const meaning = this.tracer.meanings.of(typed)
    if (meaning.is === 'form') {
      const { type } = meaning
      const within = (of: Type) => this.#heldRow({ ...meaning.typed, type: of }, row, depth)
      if (type.is === 'list') return { type: 'array', items: within(type.of) }
      if (type.is === 'nullable') return orNull(within(type.of))
      return this.ofType(typed, depth)
    }
    const [inner] = meaning.is === 'foreign' ? meaning.of : []
    if (!inner || meaning.is !== 'foreign') return this.#row(typed, row, depth)
    const held = this.#heldRow(inner, row, depth)
    return heldBy(meaning, typed.module.language)?.as === 'list' ? { type: 'array', items: held } : held
  }

  /** `Omit<User, 'id'>` and its like. */
  #cut(how: string, of: Typed, names: Typed | undefined, depth: number): JsonObject {
    const schema = this.resolved(this.ofType(of, depth + 1))
    if (how === 'Partial') return this.partial(schema)
    if (!isRecord(schema.properties) || !names) return schema
    const said = this.ofType(names, depth + 1)
    const listed = new Set([...listOf(said.enum), said.const])
    const isKept = (name: string) => listed.has(name) === (how === 'Pick')
    return withProperties(
      schema,
      Object.entries(schema.properties).filter(([name]) => isKept(name)),
      listOf(schema.required).filter((name) => isKept(String(name))),
    )
  }

  /** A component of this name; one that says something else keeps the name, and this gets another. */
  named(name: string, schema: JsonObject): JsonObject {
    const isFree = (one: string) => {
      const known = this.components.get(one)
      return known === undefined || known === schema || canonicalJson(known) === canonicalJson(schema)
    }
    const key = uniqueName(name.replace(/[^\w.-]/g, '_'), (one) => !isFree(one), '')
    this.components.set(key, schema)
    return { $ref: componentPrefix + key }
  }

  /** A component that may hold itself: while it is being written, it is referred to by its reference. */
  declared(name: string, tell: (reference: JsonObject) => void, write: () => JsonObject): JsonObject {
    const key = uniqueName(name.replace(/[^\w.-]/g, '_'), (one) => this.components.has(one), '')
    const reference = { $ref: componentPrefix + key }
    this.components.set(key, {})
    tell(reference)
    this.components.set(key, write())
    return reference
  }

  /** The same for a request, where the handler refuses it without some fields of a type, or of one that this holds. */
  asking(schema: JsonObject, typed: Typed, needed: Contract['needed'], known: Known = new Map()): JsonObject {
    const { $ref } = schema
    if (typeof $ref !== 'string') return this.#asking(schema, typed, needed, known)
    if (known.has($ref)) return known.get($ref) ?? schema
    // Types that hold each other end here.
    known.set($ref, undefined)
    const asked = this.#asking(schema, typed, needed, known)
    if (asked !== schema) known.set($ref, asked)
    return asked
  }

  #asking(schema: JsonObject, typed: Typed, needed: Contract['needed'], known: Known): JsonObject {
    const whole = this.resolved(schema)
    const { properties, description } = whole
    if (!isRecord(properties)) return schema
    const { language } = typed.module
    const names: string[] = []
    const within: Record<string, JsonObject> = {}
    for (const { fields, spelling, at } of this.#fieldsOf(typed)) {
      for (const field of fields) {
        const property = typeRules[language].property(field, { ...emptyOwner, fields: [...fields] })
        const name = property && this.#nameWritten(field, property, language, spelling)
        if (name === undefined || !isRecord(properties[name])) continue
        const isNeeded = needed.get(fields)?.has(field.name)
        if (isNeeded) names.push(name)
        const bare = isNeeded ? withoutNull(properties[name]) : properties[name]
        if (isNeeded && canonicalJson(bare) !== canonicalJson(properties[name])) within[name] = bare
        const held = field.type && this.#askingPart(bare, at(field.type), needed, known)
        if (held && held !== bare) within[name] = held
      }
    }
    if (names.length === 0 && Object.keys(within).length === 0) return schema
    const required = new Set([...askedIn(whole), ...names])
    const groups = Object.entries(groupsIn(whole)).filter(([name]) => !names.includes(name))
    const own = {
      type: 'object',
      ...(description !== undefined && { description }),
      properties: { ...properties, ...within },
      required: Object.keys(properties).filter((name) => required.has(name)),
      ...withGroups(Object.fromEntries(groups)),
    }
    return typeof schema.$ref === 'string' ? this.named(`${nameOfSchema(schema)}Input`, own) : own
  }

  /** The same for what a field holds, which may be a list. */
  #askingPart(schema: JsonObject, typed: Typed, needed: Contract['needed'], known: Known): JsonObject {
    const meaning = this.tracer.meanings.of(typed)
    if (meaning.is === 'form') {
      const { type } = meaning
      const inner =
        type.is === 'nullable' || type.is === 'list' ? { ...meaning.typed, type: type.of } : undefined
      return inner ? this.#askingPart(schema, inner, needed, known) : schema
    }
    if (meaning.is === 'foreign')
      return meaning.of[0] ? this.#askingPart(schema, meaning.of[0], needed, known) : schema
    const part = (one: JsonObject) => this.#askingPart(one, typed, needed, known)
    if (isRecord(schema.items)) {
      const items = part(schema.items)
      return items === schema.items ? schema : { ...schema, items }
    }
    if (Array.isArray(schema.anyOf)) {
      const any = schema.anyOf.map(recordOf)
      const all = any.map(part)
      return all.every((one, at) => one === any[at]) ? schema : { ...schema, anyOf: all }
    }
    return typeof schema.$ref === 'string' ? this.asking(schema, typed, needed, known) : schema
  }

  /** The fields of a type, and of those that it builds on. */
  #fieldsOf(
    typed: Typed,
    depth = 0,
  ): { fields: readonly Field[]; spelling: string | undefined; at: (type: Type) => Typed }[] {
    const meaning = this.tracer.meanings.of(typed)
    const fields = fieldsIn(meaning)
    if (!fields) return []
    const from = meaning.is === 'defined' ? meaning : typed
    const at = (type: Type): Typed => ({
      type,
      module: from.module,
      ...(from.bound && { bound: from.bound }),
    })
    const isDefined = meaning.is === 'defined'
    const above = isDefined && depth < mostAbove ? this.tracer.meanings.bases(meaning) : []
    return [
      { fields, spelling: isDefined ? this.#spelling(meaning) : undefined, at },
      ...above.flatMap((one) => this.#fieldsOf(one, depth + 1)),
    ]
  }

  /** The schema itself where there is a reference to a component. */
  resolved(schema: JsonObject): JsonObject {
    const { $ref } = schema
    return typeof $ref === 'string' ? (this.components.get($ref.slice(componentPrefix.length)) ?? {}) : schema
  }

  /** The same, of which any part may be sent alone. */
  partial(schema: JsonObject): JsonObject {
    const { required, ...rest } = sentFor(this.resolved(schema))
    if (!required) return schema
    return typeof schema.$ref === 'string' ? this.named(`Partial${nameOfSchema(schema)}`, rest) : rest
  }

  /** `class OrderId(UUID)` in Python is one, whatever else it can do. */
  #plainAbove({ code, module }: Meaning & { is: 'defined' }, depth = 0): JsonObject | undefined {
    if (module.language !== 'python' || code.sort !== 'class' || depth > 5) return undefined
    for (const type of code.bases) {
      const base = this.tracer.meanings.of({ type, module })
      const isOther = base.is === 'defined' && base.code !== code
      const found = isOther
        ? this.#plainAbove(base, depth + 1)
        : base.is === 'foreign'
          ? basicSchema(base.name, 'python')
          : undefined
      if (found && /^(?:string|integer|number)$/.test(`${found.type}`)) return { ...found }
    }
    return undefined
  }

  #component(defined: Meaning & { is: 'defined' }, depth: number): JsonObject {
    const leftOut = this.#leftOut
    this.#leftOut = []
    const { mixed } = typeRules[defined.module.language]
    const meaning = mixed ? { ...defined, code: mixed(defined.code, this.habits) } : defined
    const { code, module, bound } = meaning
    const instead = module.language === 'java' ? this.habits.instead?.[code.name] : undefined
    if (instead) return { ...instead }
    const other = typeRules[module.language].writtenAs?.(code)
    if (other) return this.ofType({ type: other, module, bound }, depth + 1)
    // `type plain Order` within its own `MarshalJSON`
    if (this.#writing.has(code)) return this.#defined(meaning, depth)
    const parts = [...bound.values()].map((typed) => this.ofType(typed, depth + 1))
    const { writer = '' } = this.habits
    const views = [...(this.habits.views ?? [])]
    const key = `${writer} ${module.path} ${code.name} ${code.line} ${JSON.stringify(parts)} ${views} ${leftOut}`
    const known = this.#names.get(key)
    if (known) return { $ref: componentPrefix + known }
    // `Page<User>` is PageUser.
    const wanted = code.name + parts.map(nameOfSchema).join('') + (leftOut.length > 0 ? 'Part' : '')
    const name = uniqueName(wanted.replace(/[^\w.-]/g, '_'), (one) => this.components.has(one), '')
    this.#names.set(key, name)
    // There before its own fields are read: one of them may be of this type.
    this.components.set(name, {})
    const [words, isSent] = [this.#words, this.#isSent]
    this.#words = 0
    this.#isSent = false
    const isChoice = code.sort === 'enum' || this.#buildsOnChoice(meaning)
    const whole =
      this.#plainAbove(meaning) ??
      this.#writtenBy(meaning, depth) ??
      this.#writtenIn(
        typeRules[module.language].converter?.(code, () => addedConverters(this.tracer)),
        (type) => ({
          type,
          module,
          bound,
        }),
      ) ??
      this.#oneOfKinds(meaning, depth) ??
      (isForNothing(meaning) ? { type: 'object', properties: {}, additionalProperties: false } : undefined) ??
      (isChoice ? this.#enum(meaning, depth) : this.#defined(meaning, depth))
    const schema = leftOut.length > 0 ? this.#without(whole, leftOut) : whole
    const both = isChoice ? schema : this.#withSent(schema, meaning, depth)
    this.#words = words
    this.#isSent = isSent
    if (code.doc && !both.description) both.description = code.doc
    if (Object.keys(both).length === 0) {
      this.components.delete(name)
      this.#names.delete(key)
      return isAnything(both) ? both : {}
    }
    this.components.set(name, both)
    return { $ref: componentPrefix + name }
  }

  /** `password: str = Field(exclude=True)`: requests bring another thing than answers. */
  #withSent(written: JsonObject, meaning: Meaning & { is: 'defined' }, depth: number): JsonObject {
    const { readsOtherwise } = typeRules[meaning.module.language]
    if (!readsOtherwise) return written
    if (![meaning.code, ...this.#codesAbove(meaning)].some(readsOtherwise)) return written
    this.#isSent = true
    return withSent(written, this.#defined(meaning, depth))
  }

  /** `class Status(AppEnum)`, where `AppEnum` has no choices of its own. */
  #buildsOnChoice(meaning: Meaning & { is: 'defined' }, depth = 0): boolean {
    return this.tracer.meanings.bases(meaning).some((base) => {
      const of = this.tracer.meanings.of(base)
      if (of.is !== 'defined' || of.code === meaning.code || depth > mostAbove) return false
      return of.code.sort === 'enum' || this.#buildsOnChoice(of, depth + 1)
    })
  }

  #sourceOf({ code, scope }: Located<'function'>): string {
    return this.tracer.program.excerpt(scope.module.path, code.line, code.lastLine)
  }

  /** `toJSON()` returns what is written for an object; other types that write themselves stay unknown. */
  #writtenBy({ code, module, bound }: Meaning & { is: 'defined' }, depth: number): JsonObject | undefined {
    const said = typeRules[module.language].writer
    const writers = typeof said === 'function' ? (said(code) ?? []) : (said ?? [])
    for (const writer of [writers].flat()) {
      const self = this.tracer.instance({ type: named(code.name), module, bound })
      const method = this.tracer.member(self, writer.method, module)
      if (method.is !== 'function' || method.code.name.split('.').at(-1) !== writer.method) continue
      if (writer.isOpen) return {}
      const said = () => writer.says?.(this.#sourceOf(method)) ?? {}
      if (writer.says && !writer.gives) return said()
      this.#writing.add(code)
      try {
        const value = this.tracer.call({ ...method, self }, [], module)
        const given = writer.gives ? writer.gives(value) : value
        return given ? this.ofValue(given, depth + 1) : said()
      } finally {
        this.#writing.delete(code)
      }
    }
    return undefined
  }

  #enum(
    { code, module, bound }: Meaning & { is: 'defined' },
    depth: number,
    habits = this.habits,
  ): JsonObject {
    const { choice, chosen, tagged, held } = typeRules[module.language]
    const choices = code.fields.flatMap((field) => {
      const name = choice(field, code, habits) ?? this.#choiceIn(field, module)
      return name === undefined ? [] : [{ name, type: tagged && (held ? held(field, code) : field.type) }]
    })
    // `RED = colours.red()`: without one of them, the others aren't all.
    if (module.language === 'python' && choices.length < code.fields.filter((one) => !one.hidden).length)
      return {}
    const plain = choices.filter(({ type }) => !type).map(({ name }) => name)
    const { tag, content, isBare } = tagged?.(code) ?? {}
    if (plain.length === choices.length && !tag) {
      const type = plain.every((one) => typeof one === 'number') ? 'integer' : 'string'
      const written = plain.length > 0 ? undefined : chosen?.(code, habits)
      return plain.length > 0
        ? { type, enum: plain }
        : written
          ? this.ofType({ type: written, module }, depth + 1)
          : {}
    }
    const part = (name: string, schema: JsonObject): JsonObject => ({
      type: 'object',
      properties: { [name]: schema },
      required: [name],
    })
    const written = choices.flatMap(({ name, type }): JsonObject[] => {
      if (!type) return tag ? [part(tag, { const: name })] : isBare ? [{ type: 'null' }] : []
      const held = this.ofType({ type, module, bound }, depth + 1)
      if (isBare) return [held]
      if (!tag) return [part(String(name), held)]
      return [joined([part(tag, { const: name }), content ? part(content, held) : this.resolved(held)])]
    })
    const isListed = plain.length > 0 && !tag && !isBare
    return { oneOf: [...(isListed ? [{ type: 'string', enum: plain }] : []), ...written] }
  }

  /** `RED = Colours.RED` of Python is what that stands for. */
  #choiceIn({ value, hidden }: Field, module: Module): string | number | undefined {
    if (module.language !== 'python' || !value || hidden) return undefined
    const said = oneOf(this.tracer.evaluate(value, module.scope))
    return said.is === 'constant' && typeof said.value === 'number' ? said.value : plainTextOf(said)
  }

  /** A field may write its choices in another way than all others of their type. */
  #writtenAs(choices: string | undefined, typed: Typed, depth: number): JsonObject {
    const meaning = choices === undefined ? undefined : this.tracer.meanings.of(typed)
    if (meaning?.is === 'form' && meaning.type.is === 'nullable')
      return orNull(this.#writtenAs(choices, { ...meaning.typed, type: meaning.type.of }, depth))
    return meaning?.is === 'defined' && meaning.code.sort === 'enum'
      ? this.#enum(meaning, depth, { choices })
      : this.ofType(typed, depth + 1)
  }

  #oneOfKinds({ code, module, bound }: Meaning & { is: 'defined' }, depth: number): JsonObject | undefined {
    const kinds = typeRules[module.language].kinds?.(code)
    if (!kinds) return undefined
    const { tag } = kinds
    const below = () => this.#buildingOn(code, module)
    const all = kinds.of?.map((one) => ({ ...one, module })) ?? below()
    if (all.length === 0 || all.length > mostKinds)
      return code.abstract || code.sort === 'interface' ? {} : undefined
    const written = all.map(({ type, name, module }) => {
      const schema = this.ofType({ type, module, bound }, depth + 1)
      const kind = this.tracer.meanings.of({ type, module })
      const called =
        name ?? (kind.is === 'defined' ? typeRules[module.language].kindNamed?.(kind.code) : undefined)
      const told = called !== undefined && tag && { [tag]: { const: called } }
      return told ? { allOf: [schema, { type: 'object', properties: told, required: [tag] }] } : schema
    })
    return { oneOf: written }
  }

  #isUnseen(typed: Typed): boolean {
    const { isUnseen } = typeRules[typed.module.language]
    const meaning = isUnseen && this.tracer.meanings.of(typed)
    return meaning?.is === 'defined' && isUnseen!(meaning.code)
  }

  /** `List<Vehicle> all`, where that is abstract: each is written with the fields of its own class. */
  #ofOwnTypes(meaning: Meaning & { is: 'defined' }, depth: number): JsonObject | undefined {
    const { code, module, bound } = meaning
    if (!typeRules[module.language].isWrittenAsOwn?.(code, this.habits)) return undefined
    const below = this.#buildingOn(code, module)
    if (below.length === 0) return undefined
    // `interface Id { boolean isNumber(); }`: what many things can do says little of how each is written.
    const most = code.sort === 'interface' ? fewKinds : mostKinds
    const fieldsOf = (schema: JsonObject) => Object.keys(recordOf(this.resolved(schema).properties))
    const usual = this.#component(meaning, depth)
    const known = new Set(fieldsOf(usual))
    // Of so many, any may be meant.
    const all = below
      .slice(0, mostKinds)
      .map(({ type, module }) => this.ofType({ type, module, bound }, depth + 1))
    const others = all.filter((one) => {
      const fields = fieldsOf(one)
      return fields.length !== known.size || fields.some((name) => !known.has(name))
    })
    if (others.length === 0) return usual
    if (below.length > most) return {}
    return all.length === 1 ? all[0]! : { anyOf: all }
  }

  /** The types of the program that stand below one and can be made. */
  #buildingOn(above: TypeCode, { language }: Module, depth = 0): Below[] {
    const isAbove = (module: Module) => (type: Type) => {
      const of = this.tracer.meanings.of({ type, module })
      return of.is === 'defined' && of.code === above
    }
    return this.tracer.program.building(language, above.name).flatMap((module) =>
      isTestFile(module.path)
        ? []
        : [...module.types.values()].flatMap(({ code }) => {
            if (!code.bases.some(isAbove(module))) return []
            if (!code.abstract && code.sort !== 'interface') return [{ type: named(code.name), module }]
            return depth < mostAbove ? this.#buildingOn(code, module, depth + 1) : []
          }),
    )
  }

  #codesAbove(meaning: Meaning, depth = 0): TypeCode[] {
    if (meaning.is !== 'defined' || depth > mostAbove) return []
    return this.tracer.meanings.bases(meaning).flatMap((base) => {
      const of = this.tracer.meanings.of(base)
      return of.is === 'defined' ? [of.code, ...this.#codesAbove(of, depth + 1)] : []
    })
  }

  #defined(meaning: Meaning & { is: 'defined' }, depth: number): JsonObject {
    const { code, module, bound } = meaning
    const derive = this.#derivedBy(meaning)
    if (derive) {
      const fields = this.#object(code, (type) => ({ type, module, bound }), module.language, depth)
      const above = this.tracer.meanings.bases(meaning).flatMap((base) => {
        const schema = this.tracer.meanings.of(base).is === 'defined' ? this.ofType(base, depth + 1) : {}
        const resolved = sentFor(this.resolved(schema))
        return isRecord(resolved.properties) ? [resolved] : []
      })
      const all = above.length > 0 ? joined([...above, fields]) : fields
      const type = { is: 'type' as const, code, module, statics: new Map() }
      // It is written once, and whoever asks first may have few steps left.
      return this.tracer.limited(stepsOfType, () => derive(type, all, this.tracer))
    }
    const bases = this.tracer.meanings.bases(meaning).filter(({ type }) => !code.unwritten?.includes(type))
    // What an interface promises is done by the class above: `class CarDto extends Kept implements Named`
    const isPromise = (base: Typed) => {
      const of = /^(?:java|csharp)$/.test(module.language) ? this.tracer.meanings.of(base) : undefined
      return of?.is === 'defined' && of.code.sort === 'interface'
    }
    const above =
      bases.length > 1 ? bases.toSorted((one, other) => +isPromise(other) - +isPromise(one)) : bases
    const inherited = above.map((base) => {
      const of = this.tracer.meanings.of(base)
      // A type that stands for its subtypes has fields of its own, too.
      if (of.is === 'defined' && typeRules[of.module.language].kinds?.(of.code))
        return of.code === code ? {} : this.#defined(of, depth + 1)
      // What a package's type adds is its own affair, unless we know it.
      const whole = this.resolved(
        of.is === 'foreign'
          ? this.#foreign(of, base, depth)
          : of.is === 'defined'
            ? this.#inheritedFrom(of, depth + 1)
            : this.ofType(base, depth + 1),
      )
      return this.#isSent ? sentFor(whole) : whole
    })
    const spelling = this.#spelling(meaning)
    const whole = typeRules[module.language].below?.(code, this.#codesAbove(meaning)) ?? code
    const own = this.#object(whole, (type) => ({ type, module, bound }), module.language, depth, spelling)
    // `class Answer extends HashMap<String, Object>` is written as a map, whatever else it has, and so is a list.
    const isCsharp = module.language === 'csharp' && !markOf(code, 'JsonObject', 'DataContract')
    // `type Day struct{ time.Time }` writes itself as that does.
    const lent = module.language === 'go' && inherited.find(({ type, properties }) => type && !properties)
    if (lent) return lent
    const map = inherited.find((one) => one.additionalProperties !== undefined)
    if (map && (module.language === 'java' || isCsharp)) return map
    const isList = isCsharp || (module.language === 'java' && code.bases.some(isCollection))
    const all = isList && inherited.find((one) => one.type === 'array')
    if (all) return all
    const hasFields = isRecord(own.properties) && Object.keys(own.properties).length > 0
    const hidden = typeRules[module.language].hides?.(code, spelling) ?? []
    const parents = inherited
      .filter((one) => isRecord(one.properties))
      .map((one) => (hidden.length > 0 ? this.#without(one, hidden) : one))
      .map((one) => (module.language === 'python' ? inheritedBy(code, one, spelling, this.#isSent) : one))
    const isPart =
      /^(?:csharp|go|python|javascript)$/.test(module.language) &&
      (inherited.some((one) => one['x-discovery-incomplete']) || this.#buildsOnOthers(meaning))
    const takesMore = typeRules[module.language].takesMore
    const open = {
      ...(isPart && { 'x-discovery-incomplete': ['properties'] }),
      ...(takesMore &&
        [code, ...this.#codesAbove(meaning)].some(takesMore) && { additionalProperties: true }),
    }
    if (parents.length > 0) return { ...joined([...parents, own]), ...open }
    if (hasFields) return { ...own, ...open }
    // `map[string]Flag`, where `Flag` is an interface: what is written is the type that has its methods.
    if (module.language === 'go' && code.sort === 'interface' && depth < deepest) {
      const { names } = this.tracer
      const one = names.keeper(code)
      const all = this.habits.hasMessages ? names.keeping(code) : one ? [one] : []
      if (all.length > 0) return joined(all.map((typed) => this.resolved(this.ofType(typed, depth + 1))))
    }
    return code.sort === 'class' && !this.#isElsewhere(meaning) ? own : {}
  }

  readonly #reread = new Set<TypeCode>()

  /** `class Device { Gateway owner; }` is still being read when `class Gateway extends Device` asks what it inherits. */
  #inheritedFrom(meaning: Meaning & { is: 'defined' }, depth: number): JsonObject {
    const { code } = meaning
    const schema = this.#component(meaning, depth)
    const isUnfinished = schema.$ref !== undefined && Object.keys(this.resolved(schema)).length === 0
    if (!isUnfinished || this.#reread.has(code)) return schema
    this.#reread.add(code)
    try {
      return this.#defined(meaning, depth)
    } finally {
      this.#reread.delete(code)
    }
  }

  /** `class Orders(LimitOffsetPage[Order]): pass`: all that it holds is written in a package. */
  #isElsewhere(meaning: Meaning & { is: 'defined' }): boolean {
    return this.tracer.meanings.bases(meaning).some((base) => {
      const of = this.tracer.meanings.of(base)
      return of.is === 'foreign' && !holdsNothing.test(of.name)
    })
  }

  /** `class OrderSerializer(PartSerializer)`, where that is one of a package: it has more fields than those written here. */
  #buildsOnOthers(meaning: Meaning & { is: 'defined' }): boolean {
    return this.tracer.meanings.bases(meaning).some((base) => {
      const of = this.tracer.meanings.of(base)
      const known = bringingNone[meaning.module.language] ?? bringsNoFields
      return of.is === 'foreign' && !known.test(of.name) && isEmpty(this.#foreign(of, base, 0))
    })
  }

  /** A package may say what its types are by more than their fields, also of those that build on them in between. */
  #derivedBy(meaning: Meaning & { is: 'defined' }, depth = 0): Derived | undefined {
    for (const base of this.tracer.meanings.bases(meaning)) {
      const of = this.tracer.meanings.of(base)
      const found =
        of.is === 'foreign'
          ? this.tracer.derived(of.name)
          : of.is === 'defined' && depth < mostAbove
            ? this.#derivedBy(of, depth + 1)
            : undefined
      if (found) return found
    }
    return undefined
  }

  #nameWritten(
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

  /** What a type says of the names of its fields holds for those that build on it. */
  #spelling(meaning: Meaning & { is: 'defined' }): string | undefined {
    const own =
      typeRules[meaning.module.language].spelling?.(meaning.code, this.#isSent) ?? this.habits.spelling
    if (own !== undefined) return own
    for (const base of this.tracer.meanings.bases(meaning)) {
      const of = this.tracer.meanings.of(base)
      const said = of.is === 'defined' && of.code !== meaning.code ? this.#spelling(of) : undefined
      if (said) return said
    }
    return undefined
  }

  #object(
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
      const field = language === 'java' ? this.#withConstants(one, owner, at) : one
      const property = typeRules[language].property(field, owner, this.#isSent)
      if (!property || (property.isRelated && !isFetched(this.tracer, field.name))) continue
      // `name: str = fields.Email()` is checked by what it is set to.
      const checking =
        language === 'python' && field.value?.is === 'call' ? this.#valueOf(field, at, owner) : undefined
      const isField = checking?.is === 'outside' && checking.path === 'field'
      const isChecked = isField && !isVagueField(checking)
      const typed = isChecked ? undefined : field.type && at(field.type)
      if (typed && this.#isUnseen(typed)) continue
      const value = typed ? undefined : (checking ?? this.#valueOf(field, at, owner))
      const shape = Shape.in(value ?? (isField ? checking : undefined))
      // A field of Python without a type is data only if it says so itself.
      if (language === 'python' && !typed && !shape && !isOwnField(field)) continue
      // What a field of its own kind takes is written in its code alone.
      const isOpen = language === 'python' && !typed && !shape && !isSerializer(field)
      const isNumber = property.isLong && readsLongNumbers(this.tracer)
      const own =
        (isNumber ? undefined : property.instead) ??
        (property.method === undefined ? undefined : this.#givenBy(property.method, owner, at, field)) ??
        this.#writtenIn(property.by, at, field.type?.is === 'nullable')
      const shown =
        own ??
        (typed
          ? this.#writtenAs(property.choices, typed, depth)
          : isOpen
            ? {}
            : this.ofValue(value, depth + 1))
      const isOpenType = isEmpty(shown) && !isAnything(shown)
      const held = property.held && isOpenType && !own ? this.ofType(at(property.held), depth + 1) : shown
      const said = property.without?.length ? this.#part(typed, held, property.without, depth) : held
      // What is written as a text has no members.
      const flatOne = property.isFlat ? this.resolved(said) : { type: 'string' }
      if (!/^(?:string|integer|number|boolean)$/.test(`${flatOne.type}`)) {
        const { additionalProperties: any } = flatOne
        if (any === undefined) flat.push(calledWithin(flatOne, property.around))
        else more = any
        continue
      }
      const plain = limited(said, property.schema)
      const isLeftEmpty = language === 'go' && property.isGiven && emptiedFields(this.tracer).has(field.name)
      const whole = isLeftEmpty ? orEmptyText(plain, this.resolved(plain)) : plain
      const name = this.#nameWritten(field, property, language, spelling)
      const mayBeNull = property.isNullable || (typed && isNullAtFirst(this.tracer, field, typed))
      const full = property.refusesNull ? withoutNull(whole) : mayBeNull ? orNull(whole) : whole
      const omits = property.omits ?? this.habits.omits ?? 'nothing'
      const bare = omits === 'nothing' ? full : withoutNull(full)
      // Whoever has nothing to send leaves it out.
      const isOnlyAnswered = property.isNullable === 'answered' && bare === full && full !== whole
      const read =
        language === 'java' && !(own && !isEmpty(own))
          ? this.#read(property, field, at, whole, depth)
          : undefined
      const taken = read || property.isTakenWhole ? limited(read ?? held, property.schema) : whole
      const sent = property.isUnchecked && typed && !this.#isStored(typed) ? this.#unchecked(taken) : taken
      properties[name] = isOnlyAnswered || sent !== whole ? withSent(bare, sent) : bare
      if (property.by && own && isEmpty(own)) this.#writtenUnseen.add(recordOf(properties[name]))
      const isLeftOut =
        property.isGiven === true &&
        (omits === 'usual' ||
          (omits !== 'nothing' && mayBeNull) ||
          canonicalJson(bare) !== canonicalJson(full) ||
          (omits === 'empty' && mayBeEmpty(whole)))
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

  /** What requests bring of a property, where its class says more of that than of answers. */
  #read(
    { reader, taken }: Property,
    field: Field,
    at: (type: Type) => Typed,
    written: JsonObject,
    depth: number,
  ) {
    const type = taken ?? (isEmpty(written) ? field.type : undefined)
    const read = this.#writtenIn(reader, at) ?? (type && this.ofType(at(type), depth + 1))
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

  /** `@JsonProperty(Fields.SHOP)`: what stands there in place of a text. */
  #withConstants(field: Field, code: TypeCode, at: (type: Type) => Typed): Field {
    const isNamed = ({ value }: Argument) => value.is === 'name' || value.is === 'member'
    if (!field.marks.some(({ args }) => args.some(isNamed))) return field
    const { module } = at({ is: 'unknown' })
    const scope = new Scope(module, module.scope, { is: 'type', code, module, statics: new Map() })
    const meant = (arg: Argument): Argument => {
      const said = isNamed(arg) ? plainTextOf(this.tracer.evaluate(arg.value, scope)) : undefined
      return said === undefined ? arg : { ...arg, value: { is: 'text', value: said } }
    }
    return { ...field, marks: field.marks.map((mark) => ({ ...mark, args: mark.args.map(meant) })) }
  }

  /** What a field holds without some members: a component of its own where it has one, as that may hold itself. */
  #part(typed: Typed | undefined, held: JsonObject, names: readonly unknown[], depth: number): JsonObject {
    if (!typed || !holdsReference(held)) return this.#without(held, names)
    this.#leftOut = names
    const part = this.ofType(typed, depth + 1)
    this.#leftOut = []
    return part
  }

  /** The same without some members, also for each item of a list. */
  #without(schema: JsonObject, names: readonly unknown[]): JsonObject {
    if (schema.type === 'array') return { ...schema, items: this.#without(recordOf(schema.items), names) }
    const { properties, required, ...rest } = this.resolved(schema)
    const isKept = (name: unknown) => !names.includes(name)
    if (!isRecord(properties) || Object.keys(properties).every(isKept)) return schema
    return withProperties(
      { ...rest, properties },
      Object.entries(properties).filter(([name]) => isKept(name)),
      listOf(required).filter(isKept),
    )
  }

  #writtenIn(by: Writing | undefined, at: (type: Type) => Typed, isNullable = false): JsonObject | undefined {
    const writer = by && this.tracer.meanings.of(at(by.type))
    const written =
      writer && (writer.is === 'defined' ? by.as(writer.code, this.#above(writer)) : (by.known ?? {}))
    const whole = written && by?.each ? by.each(written) : written
    return whole && isNullable ? orNull(whole) : whole
  }

  /** The classes that one builds on, the nearest first. */
  #above(meaning: Meaning & { is: 'defined' }, depth = 0): TypeCode[] {
    return this.tracer.meanings.bases(meaning).flatMap((base) => {
      const of = this.tracer.meanings.of(base)
      return of.is === 'defined' && depth < mostAbove ? [of.code, ...this.#above(of, depth + 1)] : []
    })
  }

  #valueOf(
    { value }: Field,
    at: (type: Type) => Typed,
    { fields }: Pick<TypeCode, 'fields'>,
  ): Value | undefined {
    const { module } = at({ is: 'unknown' })
    if (!value) return undefined
    // `KINDS = [('new', 'New')]`, `kind = CharField(choices=KINDS)`
    const names =
      value.is === 'call' && module.language === 'python' ? value.args.map((one) => one.value) : []
    const beside = names.flatMap((one) =>
      one.is === 'name' ? fields.filter(({ name }) => name === one.name) : [],
    )
    const scope = beside.length > 0 ? new Scope(module, module.scope) : module.scope
    for (const one of beside)
      if (one.value) scope.names.set(one.name, this.tracer.evaluate(one.value, module.scope))
    return this.tracer.evaluate(value, scope)
  }

  ofValue(value: Value | undefined, depth = 0): JsonObject {
    if (depth === 0) this.#parts = this.#words = 0
    if (!value || depth > deepest || ++this.#parts > mostParts) return {}
    const schema = this.#ofValue(value, depth)
    // A text that was empty at first is one afterwards.
    if (!partlyKnown(this.tracer).has(value) || (value.is === 'text' && depth > 0)) return schema
    const known = typeof schema.$ref === 'string' ? { allOf: [schema] } : schema
    return { ...known, 'x-discovery-incomplete': ['type'] }
  }

  #ofValue(value: Value, depth: number): JsonObject {
    switch (value.is) {
      case 'text':
        return { type: 'string' }
      case 'constant':
        if (value === lacking || value === atLeastNothing) return {}
        if (value.value === null) return { type: 'null' }
        if (typeof value.value === 'boolean') return { type: 'boolean' }
        return { type: Number.isInteger(value.value) ? 'integer' : 'number' }
      case 'shaped':
        return { ...value.schema }
      case 'instance':
        // A function of Rust that gives a `Value` has written something into it that wasn't found.
        if (depth > 0 && givesAnyJson(value.typed)) return {}
        return this.#ofInstance(value, depth)
      case 'type':
        return (
          this.#describedIn(value) ??
          this.#component({ is: 'defined', code: value.code, module: value.module, bound: new Map() }, depth)
        )
      case 'list':
        return this.#once(value, () => ({
          type: 'array',
          items: anyOf(withoutVague(value.items.map((item) => this.ofValue(this.#now(item), depth + 1)))),
          ...(value.isEmpty && value.items.length === 0 && { maxItems: 0 }),
        }))
      case 'input':
        return this.ofInput(value.input, depth + 1)
      case 'outside':
        return this.#outside(value, depth)
      case 'either': {
        const schemas = allOf(value).map((one) => this.ofValue(one, depth + 1))
        // `return $order ? ['id' => $order->id] : []`: beside an object, an empty list is nothing more.
        const hasObject = schemas.some((one) => isRecord(this.resolved(one).properties))
        const isNone = (one: Value) => hasObject && one.is === 'list' && one.items.length === 0 && !one.open
        return anyOf(schemas.map((one, at) => (isNone(value.of[at]!) ? { ...one, maxItems: 0 } : one)))
      }
      case 'object':
        return this.#once(value, () => this.#made(value, depth))
      default:
        return {}
    }
  }

  #now = (item: Value): Value => this.tracer.contract.changed.get(item) ?? item

  #ofInstance({ typed, row, mayBeNone }: Located<'instance'>, depth: number): JsonObject {
    const schema = row ? this.#row(typed, row, depth) : this.ofType(typed, depth + 1)
    return mayBeNone ? orNull(schema) : schema
  }

  /** `class Held { static schema = schema }`, which a function makes for a schema, stands for what that describes. */
  #describedIn(value: Located<'type'>): JsonObject | undefined {
    const { scope, code, module } = value
    const isMade = scope !== undefined && code.fields.every(({ fixed }) => fixed)
    const held = (isMade ? code.fields : []).map(({ name }) =>
      Shape.in(this.tracer.member(value, name, module)),
    )
    return held.find(Boolean)?.schema
  }

  #once(value: Value, write: () => JsonObject): JsonObject {
    const known = this.#values.get(value)
    this.#parts += known?.parts ?? 0
    if (known) return known.schema
    const isFirst = this.#values.size === 0
    const before = this.#parts
    this.#values.set(value, { schema: {}, parts: 0 })
    const schema = write()
    this.#values.set(value, { schema, parts: this.#parts - before })
    if (isFirst) this.#values.clear()
    return schema
  }

  #outside(value: Extract<Value, { is: 'outside' }>, depth: number): JsonObject {
    if (value.data instanceof Shape) return { ...value.data.schema }
    if (dataInText(value)) return { type: 'string' }
    const held = heldIfThere(value)
    if (held) return this.ofValue(held, depth + 1)
    // Of Rust: what is taken out of it is no longer one.
    if (value.path === 'Option' && value.types?.[0] && !value.data)
      return orNull(this.ofType(value.types[0], depth + 1))
    if (value.path === 'type' && value.types?.[0]) return this.ofType(value.types[0], depth + 1)
    // `Selectable<Comments>` of a package
    const [inner] = value.types ?? []
    const name = value.path.slice(value.path.lastIndexOf('.') + 1)
    if (inner && typeRules[inner.module.language].holds[name] === 'itself')
      return this.ofType(inner, depth + 1)
    if (value.path.endsWith('()') && isOfGo(this.tracer)) return { ...typeRules.go.gives?.(value.path) }
    // `new Error()`, which only the build makes
    const made = this.made(value.path.replace(/\(\)$/, ''))
    if (made) return made
    if (value.path.includes('()')) return {}
    // An item of a `List<Object>`
    if (value.path === 'Object') return { ...someObject }
    const described = this.tracer.described(value.path, value.types)
    if (described) return described
    const basics = Object.keys(typeRules) as (keyof typeof typeRules)[]
    for (const language of basics) {
      const found = value.path.includes('.') ? typeRules[language].basics[value.path] : undefined
      if (found) return { ...found }
    }
    return {}
  }

  #made(value: Extract<Value, { is: 'object' }>, depth: number): JsonObject {
    const { type, module } = value.type ?? {}
    // `new { Name = … }` of C# has a type without a name, whose fields are written like all others.
    const usual = type?.is === 'object' && module ? typeRules[module.language].usual : undefined
    const typed = value.type && !usual ? this.ofType(value.type, depth + 1) : undefined
    const said = typed && !isEmpty(typed) ? this.resolved(typed) : undefined
    // What a struct writes itself, or one of a package, doesn't have the names that Go has for its fields.
    const isStruct =
      module?.language === 'go' && [...value.members.keys()].some((name) => /^[A-Z]|\./.test(name))
    if (typed && !said && isStruct) return {}
    if (typed && said && (isRecord(said.properties) || said.enum || said.oneOf || said.type !== 'object')) {
      // `Response{Data: user}`: what the type leaves open, this value fills.
      const isOpen = (one: unknown) =>
        !(isRecord(one) && this.#writtenUnseen.has(one)) &&
        (isEmpty(one) || (/^(?:java|rust)$/.test(module?.language ?? '') && holdsUnknown(one, this)))
      const open = Object.entries(recordOf(said.properties)).filter(([, one]) => isOpen(one))
      const filled = open.flatMap(([name]): [string, JsonObject | undefined][] => {
        const field = this.#fieldWritten(value.type!, name)
        const member = [...value.members].find(
          ([key]) => key === field?.name || key.toLowerCase() === name.toLowerCase().replaceAll('_', ''),
        )
        // What a struct of Go was made without is null, or isn't written at all; a package's struct is neither.
        const isOfPackage = () =>
          this.#isOfPackage({ ...value.type!, type: field?.type ?? { is: 'unknown' } })
        if (!member && module?.language === 'go' && !value.open && !isOfPackage())
          return [[name, listOf(said.required).includes(name) ? { type: 'null' } : undefined]]
        // Members of an object that were never set are null.
        const hasNulls = module?.language === 'java' || module?.language === 'csharp'
        if (!member && hasNulls && !value.open && isEmpty(recordOf(said.properties)[name]))
          return [[name, { type: 'null' }]]
        const schema = member && this.ofValue(member[1], depth + 1)
        return schema && !isEmpty(schema) ? [[name, schema]] : []
      })
      const rows = module?.language === 'javascript' ? this.#rowsIn(value, said, depth) : []
      filled.push(...rows)
      if (filled.length === 0) return typed
      const properties = { ...recordOf(said.properties), ...Object.fromEntries(filled) }
      for (const [name, schema] of filled) if (!schema) delete properties[name]
      return { ...said, properties }
    }
    // `answer(c, map[string]any{})`: nothing is ever put into it.
    if (value.isEmpty && value.members.size === 0 && !value.open && !value.each) return { type: 'object' }
    // `totals := map[string]int{}`, which is filled by keys that only the running program knows
    if (value.members.size === 0 && said?.additionalProperties !== undefined) return said
    if (value.members.size === 0 && value.each) {
      return { type: 'object', additionalProperties: this.ofValue(value.each, depth + 1) }
    }
    // `{ ...found }`, where nothing may have been found
    const like = (value.like ?? []).map((one) => this.resolved(withoutNull(this.ofValue(one, depth + 1))))
    const { spelling } = this.habits
    const written = (name: string) =>
      !usual ? name : spelling === undefined ? usual(name) : respelled(name, spelling)
    // Code out of sight has filled it.
    const isFilled = value.isBegun && value.members.size === 0 && like.length === 0
    const isOpen = value.open || isFilled || like.some((one) => !isRecord(one.properties))
    const members = [...value.members].filter(([name]) => !hasHole(name))
    // `{ [`0x${id}`]: device }`
    const computed = [...value.members].flatMap(([name, member]) =>
      hasHole(name) ? [this.ofValue(member, depth + 1)] : [],
    )
    const properties = Object.fromEntries(
      members.flatMap(([name, member]) =>
        isMethod(member) || member === unset ? [] : [[written(name), this.ofValue(member, depth + 1)]],
      ),
    )
    const required = members.flatMap(([name, member]) =>
      isMethod(member) ||
      member === unset ||
      value.optional?.has(name) ||
      heldIfThere(member) ||
      maybeLacking.has(member)
        ? []
        : written(name),
    )
    const own = {
      type: 'object',
      ...(Object.keys(properties).length > 0 && { properties }),
      ...(required.length > 0 && { required }),
      ...(computed.length > 0 && { additionalProperties: anyOf(computed) }),
    }
    // `{ ...user, password: undefined }`
    const isLeft = (name: string) => value.members.get(name) !== unset
    const all = like
      .filter((one) => isRecord(one.properties))
      .map((one) =>
        withProperties(
          one,
          Object.entries(recordOf(one.properties)).filter(([name]) => isLeft(name)),
          listOf(one.required).filter((name) => isLeft(String(name))),
        ),
      )
    return {
      ...(all.length > 0 ? joined([...all, { properties: {}, ...own }]) : own),
      ...(isOpen && { 'x-discovery-incomplete': ['properties'] }),
    }
  }

  /** `data['owner_id'] = user.id; OrderIn(**data)`: nobody has to send that. */
  #withoutWritten(schema: JsonObject, typed: Typed, { written }: Input): JsonObject {
    if (written.size === 0 || typed.module.language !== 'python') return schema
    const fields = fieldsIn(this.tracer.meanings.of(typed)) ?? []
    const names = fields.flatMap((one) => {
      const value = written.get(one.name)
      const said = typeRules.python.property(one, { ...emptyOwner, fields: [...fields] })?.name ?? one.name
      return value ? [[said, value] as const] : []
    })
    return names.length > 0 ? without(this.resolved(schema), new Map(names)) : schema
  }

  /** The field that is written by this name: `Payload any `json:"data"``. */
  #fieldWritten(typed: Typed, name: string): Field | undefined {
    const fields = fieldsIn(this.tracer.meanings.of(typed)) ?? []
    const rules = typeRules[typed.module.language]
    return fields.find((one) => rules.property(one, { ...emptyOwner, fields: [...fields] })?.name === name)
  }

  /** `Since clock.Time` */
  #isOfPackage(typed: Typed): boolean {
    const { type } = typed
    return type.is === 'named' && type.name.includes('.') && this.tracer.meanings.of(typed).is === 'foreign'
  }

  /** `{ data: users }` as a `Page<User>`: rows of a store have the columns that were asked for, and not those of a type. */
  #rowsIn({ members }: Located<'object'>, said: JsonObject, depth: number): [string, JsonObject][] {
    return Object.keys(recordOf(said.properties)).flatMap((name): [string, JsonObject][] => {
      const member = oneOf(members.get(name))
      const row = member.is === 'list' ? oneOf(member.items[0]) : member
      if (row.is !== 'shaped' || !isRecord(this.resolved(row.schema).properties)) return []
      const schema = this.ofValue(member, depth + 1)
      return holdsUnknown(schema, this) ? [] : [[name, schema]]
    })
  }

  ofInput(input: Input, depth = 0): JsonObject {
    if (depth === 0) this.#parts = this.#words = 0
    if (depth > deepest) return {}
    // A file has a name and a size, but that is not what is sent.
    if (input.schema && (input.isDeclared || input.schema.format === 'binary')) return { ...input.schema }
    // What a schema says of it is more than which parts of it are used.
    if (
      input.schema &&
      /^(?:properties|\$ref|items|anyOf|oneOf|allOf|enum)$/m.test(Object.keys(input.schema).join('\n'))
    ) {
      const { properties } = input.schema
      if (!input.takesMore || input.isWhole || !isRecord(properties)) return withNeeded(input)
      const more = [...input.members].filter(([name]) => !Object.hasOwn(properties, name))
      const read = more.map(([name, one]): [string, JsonObject] => [name, this.ofInput(one, depth + 1)])
      return {
        ...input.schema,
        properties: { ...properties, ...Object.fromEntries(read) },
        // `$item->fill($request->all())`: fields that no rule names go there, too.
        ...(input.isPassedOn && { 'x-discovery-incomplete': ['properties'] }),
      }
    }
    if (input.typed) {
      const said = this.#withoutWritten(this.ofType(input.typed, depth + 1), input.typed, input)
      // In Java, the declared type counts, though the value arrives as a text.
      const isMade = input.schema === texts && input.typed.module.language === 'java'
      return isMade ? said : limited(said, input.schema)
    }
    // `slug[0]` is a character.
    const isText =
      input.schema?.type === 'string' && [...input.members.keys()].every((name) => /^\d+$/.test(name))
    if (input.members.size > 0 && !isText) {
      const members = [...input.members]
      const required = members.flatMap(([name, one]) => (one.required ? [name] : []))
      const properties = Object.fromEntries(
        members.map(([name, one]) => [name, this.ofInput(one, depth + 1)]),
      )
      return {
        type: 'object',
        properties,
        ...(required.length > 0 && { required }),
        ...(input.isPassedOn && { 'x-discovery-incomplete': ['properties'] }),
      }
    }
    if (input.schema) return { ...input.schema }
    const { alike } = input
    if (!input.item && alike && (alike.schema ?? alike.typed)) return this.ofInput(alike, depth + 1)
    if (!input.item) return input.isMap ? mapOf({}) : {}
    const item = this.ofInput(input.item, depth + 1)
    return input.isMap ? mapOf(item) : { type: 'array', items: item }
  }
}

/** Those of the program that is being followed. */
export const schemasOf = once((tracer: Tracing) => {
  const schemas = new Schemas(tracer)
  components.set(tracer, schemas)
  return schemas
})

/** A choice between texts that an answer may leave empty. */
const orEmptyText = (schema: JsonObject, { type, enum: choices }: JsonObject): JsonObject =>
  type === 'string' && Array.isArray(choices) && !choices.includes('')
    ? {
        ...(schema.description !== undefined && { description: schema.description }),
        type,
        enum: [...choices, ''],
      }
    : schema

const isOfGo = once(({ program }: Tracing): boolean => program.paths.some((path) => path.endsWith('.go')))

/** `names: list[str] = fields.List(Name())`: here its type says more. */
const isVagueField = (value: Value): boolean => {
  const schema = Shape.in(value)?.schema ?? {}
  return isEmpty(schema) || (schema.type === 'array' && isEmpty(schema.items))
}

/**
 * `amount = MoneyField()`, `owner = OwnerSerializer()`, `name = field_of(Order, 'name')`: data of a kind that the program or
 * a package has made.
 */
const isOwnField = (field: Field): boolean => /(?:Field|Serializer)$|(?:^|_)field(?:_|$)/.test(makerOf(field))
const isSerializer = (field: Field): boolean => makerOf(field).endsWith('Serializer')
const makerOf = ({ value }: Field): string =>
  value?.is === 'call' && (value.to.is === 'name' || value.to.is === 'member') ? value.to.name : ''

/** Types that others build on for what they can do: these bring no data. */
const holdsNothing =
  /(?:^|[.:\\])(?:[Oo]bject|BaseModel|SQLModel|ABC|Generic|Protocol|Serializable|Cloneable|I[A-Z]\w*)$/

/** A field that says nothing of its name has the one that all fields are spelled by. */
/** What a row has from its beginning, though types let it out for those who make one. */
const isFilledByStore = /^(?:id|(?:created|updated)_?(?:at|on))$/i

const emptyOwner: TypeCode = {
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

const nameOfSchema = (schema: JsonObject): string => {
  if (typeof schema.$ref === 'string') return schema.$ref.slice(componentPrefix.length)
  if (schema.type === 'array') return `${nameOfSchema(recordOf(schema.items))}List`
  const type = typeof schema.type === 'string' ? schema.type : 'Value'
  return type.charAt(0).toUpperCase() + type.slice(1)
}

/** Limits are for plain values and not for references; descriptions fit both. */
function limited(schema: JsonObject, more: JsonObject | undefined): JsonObject {
  if (!more || Object.keys(more).length === 0) return schema
  if (typeof schema.$ref === 'string') {
    const words = Object.entries(more).filter(([name]) =>
      /^(?:description|title|readOnly|writeOnly|default)$/.test(name),
    )
    return { ...schema, ...Object.fromEntries(words) }
  }
  const isNullable = Array.isArray(schema.type)
  const { type, ...limits } = more
  return { ...schema, ...(type !== undefined && !isNullable ? { type } : {}), ...limits }
}

export function orNull(schema: JsonObject): JsonObject {
  const taken = sentFor(schema)
  return taken === schema ? nullable(schema) : withSent(nullable(schema), orNull(taken))
}

/** `if (!request.body.secret) return reply.code(400).send()`, whatever the schema of the body says */
function withNeeded({ schema = {}, members }: Input): JsonObject {
  const fields = recordOf(schema.properties)
  const needed = [...members].flatMap(([name, one]) => (one.required && name in fields ? [name] : []))
  return needed.length > 0
    ? { ...schema, required: [...new Set([...listOf(schema.required), ...needed])] }
    : { ...schema }
}

const isNull = (one: unknown): boolean => recordOf(one).type === 'null'

function nullable(schema: JsonObject): JsonObject {
  const isSaid = [schema.type].flat().includes('null') || listOf(schema.anyOf).some(isNull)
  if (isEmpty(schema) || isSaid) return schema
  if (typeof schema.type === 'string' && !schema.enum) return { ...schema, type: [schema.type, 'null'] }
  return { anyOf: [schema, { type: 'null' }] }
}

function choiceOf(types: readonly Type[], part: (type: Type) => JsonObject): JsonObject {
  const exact = types.flatMap((type) => (type.is === 'exactly' ? [type.value] : []))
  const rest = types.filter((type) => type.is !== 'exactly').map(part)
  const kinds = [...new Set(exact.map((one) => typeof one))]
  const choice: JsonObject[] =
    exact.length > 0
      ? [{ ...(kinds.length === 1 && { type: kinds[0] === 'string' ? 'string' : kinds[0] }), enum: exact }]
      : []
  return anyOf([...choice, ...rest])
}

/** `Car`, `List<Car>` */
const holdsReference = ({ $ref, items }: JsonObject): boolean =>
  $ref !== undefined || recordOf(items).$ref !== undefined

/** `@JsonUnwrapped(prefix = "old_") Place before` */
function calledWithin(schema: JsonObject, around: readonly unknown[] = []): JsonObject {
  const [start = '', end = ''] = around
  if (!start && !end) return schema
  const called = (name: unknown) => `${start}${name}${end}`
  const properties = Object.entries(recordOf(schema.properties))
  return withProperties(
    { ...schema, ...withGiven(givenIn(schema).map(called)) },
    properties.map(([name, one]) => [called(name), one]),
    listOf(schema.required).map(called),
  )
}

/** A text, a list or a map without anything in it. */
const mayBeEmpty = ({ type, additionalProperties }: JsonObject): boolean =>
  /^(?:string|array)$/.test(`${type}`) || additionalProperties !== undefined

/** Only a script leaves out what it can call; elsewhere, a function stands for what it will make. */
const isMethod = (member: Value): boolean =>
  member.is === 'function' && member.scope.module.language === 'javascript'

const isBareInteger = (schema: JsonObject): boolean =>
  schema.type === 'integer' && Object.keys(schema).length === 1

/** A text beside one that may be null */
const isNarrower = (one: JsonObject, other: JsonObject): boolean =>
  Array.isArray(other.type) &&
  other.type.includes(one.type) &&
  Object.keys(one).length === 1 &&
  Object.keys(other).length === 1

const isHollowList = ({ type, items }: JsonObject): boolean =>
  type === 'array' && isEmpty(items ?? {}) && !isAnything(recordOf(items))

/** `{ tags: [] }` beside `{ tags: ['new'] }` is one of the same. */
function isHollower(one: JsonObject, other: JsonObject): boolean {
  const [own, all] = [recordOf(one.properties), recordOf(other.properties)]
  const names = Object.keys(own)
  const isLess = (name: string) => {
    const [less, more] = [recordOf(own[name]), recordOf(all[name])]
    return isHollowList(less) && more.type === 'array' && !isHollowList(more)
  }
  return (
    names.some(isLess) &&
    names.length === Object.keys(all).length &&
    names.every((name) => isLess(name) || canonicalJson(own[name]) === canonicalJson(all[name]))
  )
}

function withoutDoubles(schemas: readonly JsonObject[]): readonly JsonObject[] {
  const by = (text: (one: JsonObject) => string | undefined, all: readonly JsonObject[]) =>
    all.length < 2 ? all : [...new Map(all.map((one) => [text(one), one])).values()]
  // Most of them are the same to the letter, which is found out much sooner.
  return by(canonicalJson, by(JSON.stringify, [...new Set(schemas)]))
}

/** The same for what can't be null: a parameter that is only left out, a field that a request has to bring. */
export function withoutNull(schema: JsonObject): JsonObject {
  const { type, anyOf: any, enum: choices } = schema
  if (Array.isArray(choices) && choices.includes(null))
    return withoutNull({ ...schema, enum: choices.filter((one) => one !== null) })
  if (Array.isArray(type)) return { ...schema, type: type.find((one) => one !== 'null') }
  if (!Array.isArray(any)) return schema
  const { anyOf: _, ...rest } = schema
  return { ...anyOf(any.map(recordOf).filter((one) => one.type !== 'null')), ...rest }
}

/** One of several; the same schema counts once, and what is not known says nothing beside others. */
export function anyOf(schemas: readonly JsonObject[]): JsonObject {
  // `return []` beside a list of users is one without any.
  const isMore = schemas.some((one) => one.type === 'array' && !isHollowList(one))
  const telling = schemas.filter((one) => !isEmpty(one) && !(isMore && isHollowList(one)))
  const unlike = withoutDoubles(telling).filter((one, _, all) => !all.some((other) => isNarrower(one, other)))
  const different =
    unlike.length > 1 && unlike.length < mostKinds
      ? unlike.filter((one) => !unlike.some((other) => other !== one && isHollower(one, other)))
      : unlike
  const isNumbered = ({ type, format }: JsonObject) => type === 'integer' && format !== undefined
  // `return 0, err` beside a number of a kind
  const all = different.filter((one) => !(isBareInteger(one) && different.some(isNumbered)))
  // `$profile->links ?? []`, where the column holds any JSON
  const free = schemas.find(isAnything)
  if (free && all.every((one) => one.type === 'null' || isHollowList(one))) return free
  // Only `null` is known, and there is more.
  const isOpen = all[0]?.type === 'null' && schemas.some(isEmpty)
  if (all.length <= 1) return (!isOpen && all[0]) || {}
  const rest = all.filter((one) => one.type !== 'null')
  if (rest.length === 1 && rest.length < all.length) return orNull(rest[0]!)
  return { anyOf: all }
}

function withProperties(
  schema: JsonObject,
  properties: [string, unknown][],
  required: unknown[],
): JsonObject {
  const { properties: _, required: __, ...rest } = schema
  return { ...rest, properties: Object.fromEntries(properties), ...(required.length > 0 && { required }) }
}

/** `List<Map<String, Object>> rows`: what is added to it says more than its type. */
function withoutVague(items: readonly JsonObject[]): readonly JsonObject[] {
  const telling = items.filter((one) => one.additionalProperties !== true || one.properties !== undefined)
  return telling.some(({ properties }) => isRecord(properties)) ? telling : items
}

/** `[]*Order` of Go: nobody puts pointers into a list that lead nowhere. */
const itemOf = (of: Type, { language }: Module): Type =>
  language === 'go' && of.is === 'nullable' ? of.of : of

/** A map with values of any type says so explicitly. */
const mapOf = (schema: JsonObject): JsonObject => ({
  type: 'object',
  additionalProperties: isEmpty(schema) ? true : schema,
})

/** `User & { [key in Extra]: string }` says something of other names, and nothing of those that `User` has. */
const withoutMaps = (schemas: readonly JsonObject[]): readonly JsonObject[] => {
  const named = schemas.filter(
    (one) => one.properties !== undefined || one.additionalProperties === undefined,
  )
  return named.some((one) => one.properties !== undefined) ? named : schemas
}

/** One object with the properties of all; what comes later wins. */
function joined(schemas: readonly JsonObject[]): JsonObject {
  // `VideoId & Hashed`, where both are texts
  const [only, ...others] = withoutDoubles(schemas)
  if (only && others.length === 0) return only
  const objects = schemas.filter((one) => isRecord(one.properties))
  if (objects.length < schemas.filter((one) => !isEmpty(one)).length) return { allOf: [...schemas] }
  const properties = objects.flatMap((one) => Object.entries(recordOf(one.properties)))
  const from = new Map(
    objects.flatMap((one) => Object.keys(recordOf(one.properties)).map((name) => [name, one] as const)),
  )
  const namesIn = (list: (schema: JsonObject) => readonly unknown[]) =>
    [...from].flatMap(([name, one]) => (list(one).includes(name) ? [name] : []))
  const required = namesIn((one) => listOf(one.required))
  const groups = [...from].flatMap(([name, one]) => {
    const own = groupsIn(one)[name]
    return own ? [[name, own] as const] : []
  })
  return withProperties(
    { type: 'object', ...withGiven(namesIn(givenIn)), ...withGroups(Object.fromEntries(groups)) },
    [...new Map(properties)],
    required,
  )
}

const givesAnyJson = ({ type, module }: Typed): boolean =>
  module.language === 'rust' && type.is === 'named' && /^(?:(?:serde_json|json)::)?Value$/.test(type.name)
