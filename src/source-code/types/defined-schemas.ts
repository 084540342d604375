import { isRecord, type JsonObject, recordOf } from '../../base/record'
import { uniqueName } from '../../base/unique-name'
import { named, type Type, type TypeCode } from '../code'
import type { LanguageId } from '../languages/languages'
import type { Meaning } from '../program/meanings'
import type { Located, Typed } from '../program/values'
import { addedConverters } from './added-converters'
import { isAnything, markOf } from './basics'
import { joined, mostKinds } from './combined'
import { addsNoFields } from './csharp-references'
import { enumeration } from './enumerations'
import { FieldSchemas } from './field-schemas'
import { sentFor, withSent } from './given'
import { buildingOn, buildsOnChoice, codesAbove, derivedBy, isElsewhere, plainAbove } from './inheritance'
import { addsNoData } from './javascript'
import { isEmpty } from './left-open'
import { componentPrefix, nameOfSchema } from './named-schemas'
import { bringsNoFields, inheritedBy } from './python'
import { typeRules } from './type-rules'

/** Types that hold each other without end, and no person wrote. */
export const deepest = 40
const fewKinds = 3
/** Types of packages that add nothing to what is written. */
const bringingNone: Partial<Record<LanguageId, RegExp>> = { csharp: addsNoFields, javascript: addsNoData }
/** `class Node<T> { Node<List<T>> next; }` has a type of its own at each step, without end. */
const mostWithin = 3
/** Steps that suffice to follow what a type shows of itself. */
const stepsOfType = 5000

/** Java writes what can merely be gone through as an object. */
const isCollection = (type: Type) =>
  type.is === 'named' && /(?:List|Set|Collection|Queue|Deque)$/.test(type.name)

/** `type Nothing struct{}` is written as `{}`. */
const isForNothing = ({ code, module }: Meaning & { is: 'defined' }): boolean =>
  module.language === 'go' && code.sort === 'class' && code.bases.length + code.fields.length === 0

/** Writes JSON Schemas of the types that a program defines. */
export abstract class DefinedSchemas extends FieldSchemas {
  readonly #names = new Map<string, string>()
  /** The number of parts of the type that is being written, without types that have a component of their own. */
  protected words = 0

  /** How often each type is being written, within itself. */
  readonly #open = new Map<TypeCode, number>()

  /** Types whose own methods are being followed for what they write. */
  protected readonly writing = new Set<TypeCode>()

  protected abstract foreign(
    meaning: Extract<Meaning, { is: 'foreign' }>,
    typed: Typed,
    depth: number,
  ): JsonObject

  protected component(defined: Meaning & { is: 'defined' }, depth: number): JsonObject {
    const leftOut = this.leftOut
    this.leftOut = []
    const { mixed } = typeRules[defined.module.language]
    const meaning = mixed ? { ...defined, code: mixed(defined.code, this.habits) } : defined
    const { code, module, bound } = meaning
    const instead = module.language === 'java' ? this.habits.instead?.[code.name] : undefined
    if (instead) return { ...instead }
    const other = typeRules[module.language].writtenAs?.(code)
    if (other) return this.ofType({ type: other, module, bound }, depth + 1)
    // `type plain Order` within its own `MarshalJSON`
    if (this.writing.has(code)) return this.defined(meaning, depth)
    const parts = [...bound.values()].map((typed) => this.ofType(typed, depth + 1))
    const { writer = '' } = this.habits
    const views = [...(this.habits.views ?? [])]
    const key = `${writer} ${module.path} ${code.name} ${code.line} ${JSON.stringify(parts)} ${views} ${leftOut}`
    const known = this.#names.get(key)
    if (known) return { $ref: componentPrefix + known }
    if (this.#open.get(code) === mostWithin) return {}
    // `Page<User>` is PageUser.
    const wanted = code.name + parts.map(nameOfSchema).join('') + (leftOut.length > 0 ? 'Part' : '')
    const name = uniqueName(wanted.replace(/[^\w.-]/g, '_'), (one) => this.components.has(one), '')
    this.#names.set(key, name)
    // There before its own fields are read: one of them may be of this type.
    this.components.set(name, {})
    const [words, isOfRequest] = [this.words, this.isOfRequest]
    this.words = 0
    this.isOfRequest = false
    const open = this.#open.get(code) ?? 0
    this.#open.set(code, open + 1)
    let sent: JsonObject
    try {
      sent = this.#whole(meaning, leftOut, depth)
    } finally {
      this.#open.set(code, open)
    }
    const both = code.doc && !sent.description ? { ...sent, description: code.doc } : sent
    this.words = words
    this.isOfRequest = isOfRequest
    if (Object.keys(sent).length === 0) {
      this.components.delete(name)
      this.#names.delete(key)
      return isAnything(sent) ? sent : {}
    }
    this.components.set(name, both)
    return { $ref: componentPrefix + name }
  }

  #whole(meaning: Meaning & { is: 'defined' }, leftOut: typeof this.leftOut, depth: number): JsonObject {
    const { code, module, bound } = meaning
    const isChoice = code.sort === 'enum' || buildsOnChoice(this.tracer, meaning)
    const whole =
      plainAbove(this.tracer, meaning) ??
      this.#writtenBy(meaning, depth) ??
      this.writtenIn(
        typeRules[module.language].converter?.(code, () => addedConverters(this.tracer)),
        (type) => ({
          type,
          module,
          bound,
        }),
      ) ??
      this.#oneOfKinds(meaning, depth) ??
      (isForNothing(meaning) ? { type: 'object', properties: {}, additionalProperties: false } : undefined) ??
      (isChoice ? enumeration(this, meaning, depth) : this.defined(meaning, depth))
    const schema = leftOut.length > 0 ? this.without(whole, leftOut) : whole
    return isChoice ? schema : this.#withSent(schema, meaning, depth)
  }

  /** `password: str = Field(exclude=True)`: requests bring another thing than answers. */
  #withSent(written: JsonObject, meaning: Meaning & { is: 'defined' }, depth: number): JsonObject {
    const { readsOtherwise } = typeRules[meaning.module.language]
    if (!readsOtherwise) return written
    if (![meaning.code, ...codesAbove(this.tracer, meaning)].some(readsOtherwise)) return written
    this.isOfRequest = true
    return withSent(written, this.defined(meaning, depth))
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
      this.writing.add(code)
      try {
        const value = this.tracer.call({ ...method, self }, [], module)
        const given = writer.gives ? writer.gives(value) : value
        return given ? this.ofValue(given, depth + 1) : said()
      } finally {
        this.writing.delete(code)
      }
    }
    return undefined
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

  /** `List<Vehicle> all`, where that is abstract: each is written with the fields of its own class. */
  protected ofOwnTypes(meaning: Meaning & { is: 'defined' }, depth: number): JsonObject | undefined {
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

  protected defined(meaning: Meaning & { is: 'defined' }, depth: number): JsonObject {
    const { code, module, bound } = meaning
    const derive = derivedBy(this.tracer, meaning)
    if (derive) {
      const fields = this.object(code, (type) => ({ type, module, bound }), module.language, depth)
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
        return of.code === code ? {} : this.defined(of, depth + 1)
      // What a package's type adds is its own affair, unless we know it.
      const whole = this.resolved(
        of.is === 'foreign'
          ? this.foreign(of, base, depth)
          : of.is === 'defined'
            ? this.#inheritedFrom(of, depth + 1)
            : this.ofType(base, depth + 1),
      )
      return this.isOfRequest ? sentFor(whole) : whole
    })
    const spelling = this.spelling(meaning)
    const whole = typeRules[module.language].below?.(code, codesAbove(this.tracer, meaning)) ?? code
    const own = this.object(whole, (type) => ({ type, module, bound }), module.language, depth, spelling)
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
      .map((one) => (hidden.length > 0 ? this.without(one, hidden) : one))
      .map((one) => (module.language === 'python' ? inheritedBy(code, one, spelling, this.isOfRequest) : one))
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
      const one = names.methods.keeper(code)
      const all = this.habits.hasMessages ? names.methods.keeping(code) : one ? [one] : []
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
      return this.defined(meaning, depth)
    } finally {
      this.#reread.delete(code)
    }
  }

  /** `class OrderSerializer(PartSerializer)`, where that is one of a package: it has more fields than those written here. */
  #buildsOnOthers(meaning: Meaning & { is: 'defined' }): boolean {
    return this.tracer.meanings.bases(meaning).some((base) => {
      const of = this.tracer.meanings.of(base)
      const known = bringingNone[meaning.module.language] ?? bringsNoFields
      return of.is === 'foreign' && !known.test(of.name) && isEmpty(this.foreign(of, base, 0))
    })
  }

  /** What a type says of the names of its fields holds for those that build on it. */
  protected spelling(meaning: Meaning & { is: 'defined' }): string | undefined {
    const own =
      typeRules[meaning.module.language].spelling?.(meaning.code, this.isOfRequest) ?? this.habits.spelling
    if (own !== undefined) return own
    for (const base of this.tracer.meanings.bases(meaning)) {
      const of = this.tracer.meanings.of(base)
      const said = of.is === 'defined' && of.code !== meaning.code ? this.spelling(of) : undefined
      if (said) return said
    }
    return undefined
  }
}
