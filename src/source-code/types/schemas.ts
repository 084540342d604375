import { canonicalJson } from '../../base/canonical-json'
import { isRecord, type JsonObject, listOf, recordOf } from '../../base/record'
import type { Field, Type } from '../code'
import { heldBy } from '../program/holding'
import { fieldsIn } from '../program/meanings'
import type { Tracing } from '../program/natives'
import { once } from '../program/once'
import { partlyKnown } from '../program/partly-known'
import { components, heldIfThere, maybeLacking, Shape, without } from '../program/shape'
import {
  allOf,
  atLeastNothing,
  dataInText,
  hasHole,
  type Input,
  type Located,
  lacking,
  oneOf,
  type Row,
  type Typed,
  texts,
  unset,
  type Value,
} from '../program/values'
import { respelled, someObject } from './basics'
import { anyOf, joined, limited, mapOf, orNull, withoutNull, withoutVague, withProperties } from './combined'
import { deepest } from './defined-schemas'
import { emptyOwner } from './field-schemas'
import { askedIn, givenIn, withGiven } from './given'
import { withOneRow } from './javascript'
import { holdsUnknown, isEmpty } from './left-open'
import { nameOfSchema } from './named-schemas'
import { typeRules } from './type-rules'
import { mostParts, TypeSchemas } from './type-schemas'

/** Writes JSON Schemas of types and values. Types with a name become components, each once. */
export class Schemas extends TypeSchemas {
  /** The schemas of values that are being written: a value may hold itself. */
  readonly #values = new Map<Value, { schema: JsonObject; parts: number }>()
  /** The number of parts of the value that is being written. */
  #parts = 0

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

  ofValue(value: Value | undefined, depth = 0): JsonObject {
    if (depth === 0) this.#parts = this.words = 0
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
          this.component({ is: 'defined', code: value.code, module: value.module, bound: new Map() }, depth)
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

  /** A row of a store, with the columns and the rows of other tables that a query asks for. */
  #row(typed: Typed, row: Row, depth: number): JsonObject {
    const schema = this.ofType(typed, depth + 1)
    const whole = this.resolved(schema)
    if (!isRecord(whole.properties) || depth > deepest) return schema
    const fields = new Map(Object.entries(whole.properties))
    const required = new Set(listOf(whole.required))
    for (const { fields: own, at } of this.fieldsOf(typed))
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
        !(isRecord(one) && this.writtenUnseen.has(one)) &&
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

  /** `if (!request.body.secret) return reply.code(400).send()`, whatever the schema of the body says */
  #withNeeded({ schema = {}, members }: Input): JsonObject {
    const whole = this.resolved(schema)
    const fields = recordOf(whole.properties)
    const asked = askedIn(whole)
    const needed = [...members].flatMap(([name, one]) =>
      one.required && !asked.includes(name) && isRecord(fields[name]) && !fields[name].readOnly ? [name] : [],
    )
    if (needed.length === 0) return { ...schema }
    const own = {
      ...whole,
      required: [...new Set([...listOf(whole.required), ...needed])],
      ...withGiven(givenIn(whole).filter((name) => !needed.includes(name))),
    }
    return typeof schema.$ref === 'string' ? this.named(`${nameOfSchema(schema)}Input`, own) : own
  }

  ofInput(input: Input, depth = 0): JsonObject {
    if (depth === 0) this.#parts = this.words = 0
    if (depth > deepest) return {}
    // A file has a name and a size, but that is not what is sent.
    if (input.schema && (input.isDeclared || input.schema.format === 'binary')) return { ...input.schema }
    // What a schema says of it is more than which parts of it are used.
    if (
      input.schema &&
      /^(?:properties|\$ref|items|anyOf|oneOf|allOf|enum)$/m.test(Object.keys(input.schema).join('\n'))
    ) {
      const { properties } = input.schema
      if (!input.takesMore || input.isWhole || !isRecord(properties)) return this.#withNeeded(input)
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

const isOfGo = once(({ program }: Tracing): boolean => program.paths.some((path) => path.endsWith('.go')))

/** What a row has from its beginning, though types let it out for those who make one. */
const isFilledByStore = /^(?:id|(?:created|updated)_?(?:at|on))$/i

/** Only a script leaves out what it can call; elsewhere, a function stands for what it will make. */
const isMethod = (member: Value): boolean =>
  member.is === 'function' && member.scope.module.language === 'javascript'

const givesAnyJson = ({ type, module }: Typed): boolean =>
  module.language === 'rust' && type.is === 'named' && /^(?:(?:serde_json|json)::)?Value$/.test(type.name)
