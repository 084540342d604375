/*
 * Turns the types of a traced program into JSON Schemas. `ofType` asks the tracer what a type
 * means and goes one of three ways: a definition of the program becomes a component, a name from
 * elsewhere goes to `foreign`, and a type written out in place runs through the switch.
 * Containers, wrappers and unions come back to `ofType` one level deeper, and all these calls
 * share the counter `words`. `habits` hold how values are written, such as the spelling of
 * choices. `fieldsOf` stands beside this path and gives the fields themselves, those of base types
 * included.
 */
import { isRecord, type JsonObject, listOf, recordOf } from '../../base/record'
import { type Field, named, type Type } from '../code'
import type { LanguageId } from '../languages/languages'
import { basicSchema, heldBy, wrappedBy } from '../program/holding'
import { fieldsIn, type Meaning } from '../program/meanings'
import { type Module, membersOf, oneOf, plainTextOf, type Typed, unknown } from '../program/values'
import { anything, respelled, someFields, someObject } from './basics'
import { anyOf, joined, mapOf, orNull, withoutMaps, withProperties } from './combined'
import { isReference } from './csharp-references'
import { DefinedSchemas, deepest } from './defined-schemas'
import { choiceNamed } from './enumerations'
import { emptyOwner } from './field-schemas'
import { withSent } from './given'
import { mostAbove } from './inheritance'
import { isEmpty } from './left-open'
import { nameOfSchema } from './named-schemas'
import { choicesSent } from './protobuf-choices'
import { typeRules } from './type-rules'

/** What these languages call a value of any kind. */
const anyValue: Partial<Record<LanguageId, RegExp>> = {
  // `T value`, where nothing says what that is
  java: /(?:^|\.)Object$|^[A-Z]$/,
  go: /^any$/,
}
/** `TaskStatus` of a package is written by its name, whatever choices there are. */
const isChoice =
  /(?:Status|State|Mode|Level|Kind|Severity|Operation|[A-Z]\w*\.Type|(?<!Media|Data|Java|Content|Mime|Logical|Column|Schema|Sql|Object|Return|Value|Generic|^)Type)$/
/**
 * Recognises a Java type that is probably an enum although no definition of it was found. The name
 * must end like one, and the type must come from a package or an import: `com.acme.TaskStatus`
 * passes because its first part, `com`, starts in lower case. A bare `TaskStatus` passes only if
 * an import brings in that name, and `MediaType` fails in any case, as the pattern excludes it.
 */
function isForeignChoice(name: string, { type, module }: Typed): boolean {
  if (module.language !== 'java' || type.is !== 'named' || !isChoice.test(name)) return false
  const [first = ''] = type.name.split('.')
  return /^[a-z]/.test(first) || module.code.imports.some(({ local }) => local === first)
}
/** What programs and the generators of their types call any JSON. */
const isAnyJson = /^(?:Input)?Json(?:Value)?$/
/** A value with more parts than this is no single answer, but the sum of all that it may become. */
export const mostParts = 1500

/** Writes JSON Schemas of types. */
export abstract class TypeSchemas extends DefinedSchemas {
  /** The types that only the build of a program makes, by their names. */
  made: (name: string) => JsonObject | undefined = () => undefined

  ofType(typed: Typed, depth = 0): JsonObject {
    // `type JsonValue = JsonPrimitive | JsonValue[] | { [key: string]: JsonValue }`
    if (
      typed.module.language === 'javascript' &&
      typed.type.is === 'named' &&
      isAnyJson.test(typed.type.name)
    )
      return anything
    // Depth 0 marks a new question and restarts the count. Nested calls must hand on a depth above
    // zero, or they would reset the budget that the outer call is still drawing on.
    if (depth === 0) this.words = 0
    // Beyond either limit the answer is `{}`, which permits any value, so a type that contains
    // itself or branches widely ends in a looser schema instead of running on. With `mostParts` at
    // 1500, the part counted as 1501 is the first to be cut.
    if (depth > deepest || ++this.words > mostParts) return {}
    // Asked before the meaning is looked up, so that an answer found here wins over the component
    // that the definition would give.
    const choices = this.habits.hasMessages ? choicesSent(this.tracer, typed) : undefined
    if (choices) return choices
    const meaning = this.tracer.meanings.of(typed)
    if (meaning.is === 'defined') return this.ofOwnTypes(meaning, depth) ?? this.component(meaning, depth)
    if (meaning.is === 'foreign') return this.foreign(meaning, typed, depth)
    const { type } = meaning
    // Parts are read with the module and bound type parameters of `meaning.typed`, not those of
    // the type first asked for, since that is where the names inside them are looked up.
    const part = (of: Type) => this.ofType({ ...meaning.typed, type: of }, depth + 1)
    switch (type.is) {
      case 'list':
        return { type: 'array', items: part(itemOf(type.of, meaning.typed.module)) }
      case 'map':
        return mapOf(part(itemOf(type.of, meaning.typed.module)))
      case 'object':
        return this.object(
          { ...emptyOwner, fields: type.fields },
          (one) => ({ ...meaning.typed, type: one }),
          meaning.typed.module.language,
          depth,
        )
      case 'nullable': {
        // `T? Data`, where `T` is a flag, is that flag: only what is handed on as a reference may be null.
        const held = type.of.is === 'named' ? meaning.typed.bound?.get(type.of.name) : undefined
        // A name that is no bound type parameter leaves `held` undefined and stays nullable, as
        // does every type outside C#.
        const isValue = held && meaning.typed.module.language === 'csharp' && !isReference(this.tracer, held)
        return isValue ? part(type.of) : orNull(part(type.of))
      }
      case 'either':
        return choiceOf(type.of, part)
      case 'all':
        return joined(withoutMaps(type.of.map((one) => this.resolved(part(one)))))
      case 'tuple':
        // C# tuples become objects with named fields, those of other languages arrays with one
        // schema per position.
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
    // Without either habit the parts are dropped and a bare object is left. Otherwise two parts
    // give `item1` and `item2`, counted from 1 and both required, with `Item` respelled where a
    // spelling is set.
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
    // An indexed value, such as a constant list of texts, becomes an enum of what it holds: `['a',
    // 'b', 'a']` gives `a` and `b`, as the set drops duplicates. A single entry that isn't plain
    // text, or an empty list, sends the type on to the schema path below.
    if (of.is === 'of-value' && name === undefined) {
      const value = oneOf(this.tracer.evaluate(of.value, typed.module.scope))
      const all = value.is === 'list' ? value.items : [...membersOf(value).values()]
      const texts = all.map(plainTextOf)
      if (texts.length > 0 && !texts.includes(undefined)) return { type: 'string', enum: [...new Set(texts)] }
    }
    const { properties, items, additionalProperties } = this.resolved(part(of))
    // With a name this is the schema of that one property. Without one it is what a list holds or,
    // failing that, what a map holds.
    if (name !== undefined) return recordOf(recordOf(properties)[name])
    return recordOf(items ?? additionalProperties)
  }

  /**
   * Describes a type that the program doesn't define. The order matters: utility types and
   * wrappers are taken first, then names that hold nothing are looked up, and only what remains is
   * read as a container of `held.of`.
   */
  protected foreign(meaning: Extract<Meaning, { is: 'foreign' }>, typed: Typed, depth: number): JsonObject {
    const { language } = typed.module
    const held = heldBy(meaning, language)
    // Only the part after the last dot counts, so `java.util.List` is `List`. A name without a dot
    // stays whole, because `lastIndexOf` gives -1 and the slice then starts at 0.
    const name = meaning.name.slice(meaning.name.lastIndexOf('.') + 1)
    if (/^(?:Omit|Pick|Partial|Exclude|Extract)$/.test(name) && meaning.of[0]) {
      return this.#cut(name, meaning.of[0], meaning.of[1], depth)
    }
    const wrap = wrappedBy(meaning)
    if (wrap && meaning.of[0]) {
      const inner = this.ofType(meaning.of[0], depth + 1)
      // The name joins the wrapper's with that of its content, so one wrapper around two
      // differently named schemas doesn't yield a single name for both.
      return this.named(name + nameOfSchema(inner), wrap(inner, this.habits.instead))
    }
    if (!held) {
      const chosen = language === 'javascript' ? choiceNamed(this, typed) : undefined
      if (chosen !== undefined) return { const: chosen }
      const names = typeRules[language].choices?.[name]
      const spelling = this.habits.choices
      // Without a spelling, choices are sent as their positions: three names give 0, 1 and 2. The
      // order of the names in the rules is therefore part of the result.
      if (names && spelling === undefined) return { type: 'integer', enum: [...names.keys()] }
      if (names) return { type: 'string', enum: names.map((one) => respelled(one, spelling!)) }
      // Replacements count for nested types only; at depth 0 the type itself goes through the
      // lookups below. The first of the four sources that knows the name wins.
      const instead = depth > 0 ? this.habits.instead?.[name] : undefined
      const basic =
        instead ??
        basicSchema(meaning.name, language) ??
        this.tracer.described(meaning.name, meaning.of) ??
        this.made(name)
      if (!basic && anyValue[language]?.test(meaning.name)) return { ...someObject }
      // Reached only when no source knows the name. A nested `com.acme.TaskStatus` becomes a
      // string here, while the same type at depth 0 falls through to `{}`.
      if (!basic && depth > 0 && isForeignChoice(meaning.name, typed)) return { type: 'string' }
      // The copy lets a caller add keys to the answer without changing the object that the lookup
      // handed out.
      return basic ? { ...basic } : {}
    }
    // `tuple[int, str]`, but not `tuple[int, ...]`
    if (/^tuple$/i.test(name) && meaning.of.length > 1 && meaning.of.at(-1)!.type.is !== 'of-value')
      return { type: 'array', prefixItems: meaning.of.map((one) => this.ofType(one, depth + 1)) }
    const inner = this.ofType(held.of, depth + 1)
    // A serializer among the marks changes what is sent but not what the annotated type is, so
    // both schemas go to `withSent`. Without one, `written` is falsy and the held type is
    // described as usual.
    const written = /(?:^|\.)Annotated$/.test(meaning.name) && this.#serialized(meaning.of, depth)
    if (written) return withSent(written, inner)
    if (held.as === 'list') return { type: 'array', items: inner }
    // A Python map whose values are unknown says outright that any further property is allowed.
    if (held.as === 'map' && language === 'python' && isEmpty(inner))
      return { ...someFields, additionalProperties: true }
    if (held.as === 'map') return mapOf(inner)
    return held.as === 'nullable' ? orNull(inner) : inner
  }

  /** `Annotated[datetime, PlainSerializer(seconds, return_type=int)]` */
  #serialized([held, ...marks]: readonly Typed[], depth: number): JsonObject | undefined {
    for (const { type, module } of marks) {
      const call = type.is === 'of-value' && type.value.is === 'call' ? type.value : undefined
      // The callee is searched as JSON text, so the serializer's name is found whether it stands
      // alone or behind a module. Marks that aren't such calls are passed over, and the first that
      // is decides.
      if (!call || !/"name":"(?:Plain|Wrap)Serializer"/.test(JSON.stringify(call.to))) continue
      const said = call.args.find(({ name }) => name === 'return_type')?.value
      const to = call.args.find(({ name }) => !name || name === 'func')?.value
      // A declared `return_type=int` settles the matter without tracing. Otherwise the function,
      // given first or as `func`, is called with an instance of the held type, and the schema is
      // that of its result.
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
      // An empty schema would claim that any value may be sent, so an unknown result is marked as
      // incomplete instead.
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
    // `Pick` keeps a property if it is listed, `Omit` if it isn't. For `Omit<User, 'id'>`, `id` is
    // listed, so `true === false` drops it, and `name` stays by `false === false`. A missing
    // `const` only adds `undefined` to the set, which equals no property name.
    const isKept = (name: string) => listed.has(name) === (how === 'Pick')
    // `required` is filtered by the same test, or the schema would go on demanding properties that
    // were cut.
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
    // Gives a field's type back together with the module and bound parameters of the type that
    // declares it. A base may lie in another module, so its fields can't be read from where the
    // derived type stands.
    const at = (type: Type): Typed => ({
      type,
      module: from.module,
      ...(from.bound && { bound: from.bound }),
    })
    const isDefined = meaning.is === 'defined'
    // The limit on depth also ends a chain of bases that leads back to itself.
    const above = isDefined && depth < mostAbove ? this.tracer.meanings.bases(meaning) : []
    // Own fields come first, then those of each base with its own bases, every group with its own
    // spelling. A field declared again is listed twice, the derived one first.
    return [
      { fields, spelling: isDefined ? this.spelling(meaning) : undefined, at },
      ...above.flatMap((one) => this.fieldsOf(one, depth + 1)),
    ]
  }
}

/**
 * Gathers the literal members of a union into one enum and describes the others one by one. `'a' |
 * 'b' | number` gives a string enum of `a` and `b` beside the schema of `number`. For `'a' | 1`
 * the kinds differ, so the enum carries no `type`.
 */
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

/** `[]*Order` of Go: nobody puts pointers into a list that lead nowhere. */
const itemOf = (of: Type, { language }: Module): Type =>
  language === 'go' && of.is === 'nullable' ? of.of : of
