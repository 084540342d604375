import { canonicalJson } from '../../base/canonical-json'
import { isRecord, type JsonObject, listOf, recordOf } from '../../base/record'
import { uniqueName } from '../../base/unique-name'
import { type Field, named, type Type, type TypeCode } from '../code'
import type { LanguageId } from '../languages/languages'
import { basicSchema, heldBy, wrappedBy } from '../program/holding'
import { fieldsIn, type Meaning } from '../program/meanings'
import type { Tracing } from '../program/natives'
import { Shape } from '../program/shape'
import { isVague } from '../program/vague'
import {
  type Located,
  type Module,
  membersOf,
  oneOf,
  plainTextOf,
  type Typed,
  unknown,
  type Value,
} from '../program/values'
import { addedConverters } from './added-converters'
import { anything, isAnything, markOf, respelled, someFields, someObject } from './basics'
import {
  anyOf,
  calledWithin,
  joined,
  limited,
  mapOf,
  mayBeEmpty,
  mostKinds,
  orEmptyText,
  orNull,
  withoutMaps,
  withoutNull,
  withProperties,
} from './combined'
import { addsNoFields, isLeftEmpty, isNullAtFirst, isReference } from './csharp-references'
import { choiceNamed, enumeration } from './enumerations'
import { isFetched } from './fetched-rows'
import { isOwnField, isSerializer, isVagueField, valueSet, withConstants } from './field-values'
import { askedIn, sentFor, withGiven, withGroups, withSent } from './given'
import { emptiedFields } from './go-emptied'
import {
  buildingOn,
  buildsOnChoice,
  codesAbove,
  derivedBy,
  isElsewhere,
  mostAbove,
  plainAbove,
} from './inheritance'
import { addsNoData } from './javascript'
import { isEmpty, saysOnlyObject } from './left-open'
import { readsLongNumbers } from './long-numbers'
import { componentPrefix, NamedSchemas, nameOfSchema } from './named-schemas'
import { choicesSent } from './protobuf-choices'
import { bringsNoFields, inheritedBy } from './python'
import type { Habits, Property, Writing } from './rules'
import { typeRules } from './type-rules'

/** Types that hold each other without end, and no person wrote. */
export const deepest = 40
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
const fewKinds = 3
/** Types of packages that add nothing to what is written. */
const bringingNone: Partial<Record<LanguageId, RegExp>> = { csharp: addsNoFields, javascript: addsNoData }
/** A value with more parts than this is no single answer, but the sum of all that it may become. */
export const mostParts = 1500
/** Steps that suffice to follow what a type shows of itself. */
const stepsOfType = 5000

/** Java writes what can merely be gone through as an object. */
const isCollection = (type: Type) =>
  type.is === 'named' && /(?:List|Set|Collection|Queue|Deque)$/.test(type.name)

/** `type Nothing struct{}` is written as `{}`. */
const isForNothing = ({ code, module }: Meaning & { is: 'defined' }): boolean =>
  module.language === 'go' && code.sort === 'class' && code.bases.length + code.fields.length === 0

/** Writes JSON Schemas of types. */
export abstract class TypeSchemas extends NamedSchemas {
  /** Parts of one program may write the same types in different ways. */
  habits: Habits = {}
  /** The types that only the build of a program makes, by their names. */
  made: (name: string) => JsonObject | undefined = () => undefined
  readonly #names = new Map<string, string>()
  /** Code out of sight writes these fields: what stands in them says nothing of that. */
  protected readonly writtenUnseen = new WeakSet<JsonObject>()
  /** The number of parts of the type that is being written, without types that have a component of their own. */
  protected words = 0

  /** A type is being described as requests bring it. */
  #isSent = false

  /** Names that the next type is written without. */
  #leftOut: readonly unknown[] = []

  /** Types whose own methods are being followed for what they write. */
  readonly #writing = new Set<TypeCode>()

  constructor(readonly tracer: Tracing) {
    super()
  }

  abstract ofValue(value: Value | undefined, depth?: number): JsonObject

  ofType(typed: Typed, depth = 0): JsonObject {
    // `type JsonValue = JsonPrimitive | JsonValue[] | { [key: string]: JsonValue }`
    if (
      typed.module.language === 'javascript' &&
      typed.type.is === 'named' &&
      isAnyJson.test(typed.type.name)
    )
      return anything
    if (depth === 0) this.words = 0
    if (depth > deepest || ++this.words > mostParts) return {}
    const choices = this.habits.hasMessages ? choicesSent(this.tracer, typed) : undefined
    if (choices) return choices
    const meaning = this.tracer.meanings.of(typed)
    if (meaning.is === 'defined') return this.#ofOwnTypes(meaning, depth) ?? this.component(meaning, depth)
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
      const chosen = language === 'javascript' ? choiceNamed(this, typed) : undefined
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

  /** The fields of a type, and of those that it builds on. */
  fieldsOf(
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
      ...above.flatMap((one) => this.fieldsOf(one, depth + 1)),
    ]
  }

  protected component(defined: Meaning & { is: 'defined' }, depth: number): JsonObject {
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
    const [words, isSent] = [this.words, this.#isSent]
    this.words = 0
    this.#isSent = false
    const isChoice = code.sort === 'enum' || buildsOnChoice(this.tracer, meaning)
    const whole =
      plainAbove(this.tracer, meaning) ??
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
      (isChoice ? enumeration(this, meaning, depth) : this.#defined(meaning, depth))
    const schema = leftOut.length > 0 ? this.#without(whole, leftOut) : whole
    const sent = isChoice ? schema : this.#withSent(schema, meaning, depth)
    const both = code.doc && !sent.description ? { ...sent, description: code.doc } : sent
    this.words = words
    this.#isSent = isSent
    if (Object.keys(sent).length === 0) {
      this.components.delete(name)
      this.#names.delete(key)
      return isAnything(sent) ? sent : {}
    }
    this.components.set(name, both)
    return { $ref: componentPrefix + name }
  }

  /** `password: str = Field(exclude=True)`: requests bring another thing than answers. */
  #withSent(written: JsonObject, meaning: Meaning & { is: 'defined' }, depth: number): JsonObject {
    const { readsOtherwise } = typeRules[meaning.module.language]
    if (!readsOtherwise) return written
    if (![meaning.code, ...codesAbove(this.tracer, meaning)].some(readsOtherwise)) return written
    this.#isSent = true
    return withSent(written, this.#defined(meaning, depth))
  }

  #sourceOf({ code, scope }: Located<'function'>): string {
    return this.tracer.program.excerpt(scope.module.path, code.line, code.lastLine)
  }

  /** `toJSON()` returns what is written for an object; other types that write themselves stay unknown. */
  #writtenBy(meaning: Meaning & { is: 'defined' }, depth: number): JsonObject | undefined {
    const { code, module, bound } = meaning
    const said = typeRules[module.language].writer
    const writers =
      typeof said === 'function'
        ? [code, ...codesAbove(this.tracer, meaning)].map(said).find((one) => one !== undefined)
        : said
    for (const writer of [writers ?? []].flat()) {
      const self = this.tracer.instance({ type: named(code.name), module, bound })
      const method = this.tracer.member(self, writer.method, module)
      if (writer.mayBeField && method.is === 'instance') return this.ofValue(method, depth + 1)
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

  /** A field may write its choices in another way than all others of their type. */
  #writtenAs(choices: string | undefined, typed: Typed, depth: number): JsonObject {
    const meaning = choices === undefined ? undefined : this.tracer.meanings.of(typed)
    if (meaning?.is === 'form' && meaning.type.is === 'nullable')
      return orNull(this.#writtenAs(choices, { ...meaning.typed, type: meaning.type.of }, depth))
    return meaning?.is === 'defined' && meaning.code.sort === 'enum'
      ? enumeration(this, meaning, depth, { choices })
      : this.ofType(typed, depth + 1)
  }

  #oneOfKinds({ code, module, bound }: Meaning & { is: 'defined' }, depth: number): JsonObject | undefined {
    const kinds = typeRules[module.language].kinds?.(code)
    if (!kinds) return undefined
    const { tag } = kinds
    const below = () => buildingOn(this.tracer, code, module)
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
    const below = buildingOn(this.tracer, code, module)
    if (below.length === 0) return undefined
    // `interface Id { boolean isNumber(); }`: what many things can do says little of how each is written.
    const most = code.sort === 'interface' ? fewKinds : mostKinds
    const fieldsOf = (schema: JsonObject) => Object.keys(recordOf(this.resolved(schema).properties))
    const usual = this.component(meaning, depth)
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

  #defined(meaning: Meaning & { is: 'defined' }, depth: number): JsonObject {
    const { code, module, bound } = meaning
    const derive = derivedBy(this.tracer, meaning)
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
    const whole = typeRules[module.language].below?.(code, codesAbove(this.tracer, meaning)) ?? code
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
        [code, ...codesAbove(this.tracer, meaning)].some(takesMore) && { additionalProperties: true }),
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
    return code.sort === 'class' && !isElsewhere(this.tracer, meaning) ? own : {}
  }

  readonly #reread = new Set<TypeCode>()

  /** `class Device { Gateway owner; }` is still being read when `class Gateway extends Device` asks what it inherits. */
  #inheritedFrom(meaning: Meaning & { is: 'defined' }, depth: number): JsonObject {
    const { code } = meaning
    const schema = this.component(meaning, depth)
    const isUnfinished = schema.$ref !== undefined && Object.keys(this.resolved(schema)).length === 0
    if (!isUnfinished || this.#reread.has(code)) return schema
    this.#reread.add(code)
    try {
      return this.#defined(meaning, depth)
    } finally {
      this.#reread.delete(code)
    }
  }

  /** `class OrderSerializer(PartSerializer)`, where that is one of a package: it has more fields than those written here. */
  #buildsOnOthers(meaning: Meaning & { is: 'defined' }): boolean {
    return this.tracer.meanings.bases(meaning).some((base) => {
      const of = this.tracer.meanings.of(base)
      const known = bringingNone[meaning.module.language] ?? bringsNoFields
      return of.is === 'foreign' && !known.test(of.name) && isEmpty(this.#foreign(of, base, 0))
    })
  }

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
      const field = language === 'java' ? withConstants(this.tracer, one, owner, at) : one
      const property = typeRules[language].property(field, owner, this.#isSent)
      if (!property || (property.isRelated && !isFetched(this.tracer, field.name))) continue
      // `name: str = fields.Email()` is checked by what it is set to.
      const checking =
        language === 'python' && field.value?.is === 'call'
          ? valueSet(this.tracer, field, at, owner)
          : undefined
      const isField = checking?.is === 'outside' && checking.path === 'field'
      const isChecked = isField && !isVagueField(checking)
      const typed = isChecked ? undefined : field.type && at(field.type)
      if (typed && this.#isUnseen(typed)) continue
      const value = typed ? undefined : (checking ?? valueSet(this.tracer, field, at, owner))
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
      const isEmptyText = language === 'go' && property.isGiven && emptiedFields(this.tracer).has(field.name)
      const whole = isEmptyText ? orEmptyText(plain, this.resolved(plain)) : plain
      const name = this.nameWritten(field, property, language, spelling)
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
      properties[name] = isOnlyAnswered || sent !== whole ? withSent(bare, sent) : bare
      if (property.by && own && isEmpty(own)) this.writtenUnseen.add(recordOf(properties[name]))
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
      writer &&
      (writer.is === 'defined' ? by.as(writer.code, codesAbove(this.tracer, writer)) : (by.known ?? {}))
    const whole = written && by?.each ? by.each(written) : written
    return whole && isNullable ? orNull(whole) : whole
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

/** `[]*Order` of Go: nobody puts pointers into a list that lead nowhere. */
const itemOf = (of: Type, { language }: Module): Type =>
  language === 'go' && of.is === 'nullable' ? of.of : of
