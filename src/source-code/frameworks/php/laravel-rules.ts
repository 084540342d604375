import { type JsonObject, recordOf } from '../../../base/record'
import type { Program } from '../../program/program'
import {
  allOf,
  hasHole,
  holes,
  itemsOf,
  membersOf,
  oneOf,
  plainTextOf,
  textOf,
  type Value,
} from '../../program/values'

// `['email' => 'required|email|max:80', 'tags.*' => 'string']`: the rules that a request has to keep, as a schema.

const kinds: Record<string, JsonObject> = {
  string: { type: 'string' },
  integer: { type: 'integer' },
  int: { type: 'integer' },
  numeric: { type: 'number' },
  decimal: { type: 'number' },
  boolean: { type: 'boolean' },
  bool: { type: 'boolean' },
  accepted: { type: 'boolean' },
  declined: { type: 'boolean' },
  array: { type: 'array' },
  email: { type: 'string', format: 'email' },
  url: { type: 'string', format: 'uri' },
  uuid: { type: 'string', format: 'uuid' },
  ulid: { type: 'string' },
  date: { type: 'string', format: 'date' },
  date_format: { type: 'string' },
  ip: { type: 'string', format: 'ipv4' },
  json: { type: 'string' },
  file: { type: 'string', format: 'binary' },
  image: { type: 'string', format: 'binary' },
  mimes: { type: 'string', format: 'binary' },
  confirmed: { type: 'string' },
  alpha: { type: 'string' },
  alpha_num: { type: 'string' },
  alpha_dash: { type: 'string' },
  password: { type: 'string' },
}

/** `Rule::exists('users', 'id')` names a column of a table. */
export const ofColumn = 'laravel.ColumnRule'

/**
 * The type of a column: `exists:users,id` is as much as that it is one of its values. Without a table, that of all
 * columns of this name.
 */
export type ColumnAt = (table: string | undefined, column: string) => JsonObject | undefined

/** The rules of one field: in a text, or as a list of texts and objects. */
function rulesIn(value: Value): string[] {
  const one = oneOf(value)
  if (one.is === 'list') return one.items.flatMap(rulesIn)
  // `array_merge(['max:80'], $more)`
  if (one.is === 'object' && !one.type) return [...one.members.values(), ...(one.like ?? [])].flatMap(rulesIn)
  if (one.is === 'outside') {
    // `Rule::in(['a', 'b'])`, `Password::min(8)`
    const data = one.data
    if (one.path === ofColumn) return [String(data)]
    // Which choices there are, only the running program knows.
    if (Array.isArray(data) && data.length === 0) return []
    return Array.isArray(data)
      ? [...(data.every(Number.isInteger) ? ['integer'] : []), `in:${data.join(',')}`]
      : /Password/.test(one.path)
        ? ['password']
        : /Email/.test(one.path)
          ? ['email']
          : []
  }
  const parts = textOf(one)?.split('|') ?? []
  // Whole rules may be unknown: `$usual . '|max:80'`
  return parts.some(startsWithHole) ? [] : parts.flatMap(readRule)
}

const startsWithHole = (rule: string) => rule.search(holes) === 0

/** `'unique:users,email,' . $user->id`: the column stands there, and how long `'max:' . $most` is doesn't. */
function readRule(rule: string): string | readonly string[] {
  if (!hasHole(rule)) return rule
  return /^(?:unique|exists):/.test(rule) ? rule.slice(0, rule.search(holes)) : []
}

/** `$request->input('ids')` may be a list. */
export const mayBeMany = /(?<!s|statu|addres|alia)s$/i
const tellsNothing = /^(?:required|nullable|sometimes|present|filled|bail)/

function fieldSchema(field: string, rules: readonly string[], columnAt: ColumnAt): JsonObject {
  const schema: JsonObject = {}
  const named = rules.map((rule) => /^([^:]+):?(.*)$/s.exec(rule) ?? ['', rule, ''])
  for (const [, name = '', argument = ''] of named) {
    const [table = '', column = field] = /^(?:exists|unique)$/.test(name) ? argument.split(',') : []
    if (table) Object.assign(schema, columnAt(table, column))
  }
  for (const [, name] of named)
    Object.assign(
      schema,
      kinds[name!] && { ...kinds[name!], ...(schema.format ? { format: schema.format } : {}) },
    )
  if (schema.type === undefined) {
    const column = columnAt(undefined, field)
    // `'journals' => 'required'` may be a list.
    if (!column && mayBeMany.test(field) && rules.every((rule) => tellsNothing.test(rule))) return schema
    Object.assign(schema, column ?? { type: 'string' })
  }
  const [least, most] =
    schema.type === 'string'
      ? ['minLength', 'maxLength']
      : schema.type === 'array'
        ? ['minItems', 'maxItems']
        : ['minimum', 'maximum']
  for (const [, name, argument = ''] of named) {
    const limits = argument.split(',').map(Number)
    if (name === 'in') {
      const isNumber = /^(?:integer|number)$/.test(`${schema.type}`)
      schema.enum = argument.split(',').map((one) => (isNumber ? Number(one) : one))
    } else if (schema.format === 'binary' || Number.isNaN(limits[0]) || !argument) continue
    else if (name === 'min') schema[least!] = limits[0]
    else if (name === 'max') schema[most!] = limits[0]
    else if (name === 'between') Object.assign(schema, { [least!]: limits[0], [most!]: limits[1] })
    else if (name === 'size') Object.assign(schema, { [least!]: limits[0], [most!]: limits[0] })
  }
  if (!rules.includes('nullable') || schema.type === undefined) return schema
  const choices = Array.isArray(schema.enum) && { enum: [...schema.enum, null] }
  return { ...schema, ...choices, type: [schema.type, 'null'] }
}

/** What has to be there in some way; `sometimes` checks only what was sent. */
const isNeeded = (rules: readonly string[]): boolean =>
  !rules.includes('sometimes') && rules.some((rule) => /^(?:required|accepted|declined|present)$/.test(rule))

export function schemaOfRules(value: Value | undefined, columnAt: ColumnAt): JsonObject {
  const root: JsonObject = { type: 'object', properties: {} }
  const ways = allOf(value)
  for (const one of ways) {
    for (const [path, rule] of membersOf(one)) {
      const rules = rulesIn(rule)
      // What nobody may send, or is taken out at once
      if (rules.some((rule) => /^(?:prohibited|exclude|missing)$/.test(rule))) continue
      const parts = path.split('.')
      const schema = fieldSchema(parts.at(-1)!, rules, columnAt)
      // `if ($this->user()->hasPassword()) $rules['password'] = 'required';`
      const isForSome = ways.some(
        (way) => membersOf(way).get(path) === undefined || (way.is === 'object' && way.optional?.has(path)),
      )
      const isAsked = isNeeded(rules) && !isForSome
      place(root, parts, schema, isAsked)
      // `confirmed` requires the value a second time, as for a new password.
      if (rules.includes('confirmed')) place(root, `${path}_confirmation`.split('.'), schema, isAsked)
    }
  }
  return root
}

/** With null, where that is allowed. */
const typeAs = (type: string, before: JsonObject) =>
  Array.isArray(before.type) && before.type.includes('null') ? [type, 'null'] : type

/** `address.city` stands in an object, `tags.*` is what a list holds. */
function place(
  owner: JsonObject,
  [name = '', ...rest]: string[],
  schema: JsonObject,
  required: boolean,
): void {
  // `'bank_*' => 'required'`: any field whose name begins like this
  if (name !== '*' && name.includes('*')) {
    if (rest.length === 0) owner.additionalProperties = schema
    return
  }
  if (name === '*') {
    owner.type = typeAs('array', owner)
    if (rest.length === 0) owner.items = { ...recordOf(owner.items), ...schema }
    else {
      owner.items ??= { type: 'object', properties: {} }
      place(owner.items as JsonObject, rest, schema, required)
    }
    return
  }
  owner.properties ??= {}
  const properties = owner.properties as Record<string, JsonObject>
  if (rest.length === 0) {
    properties[name] = {
      ...schema,
      ...(properties[name]?.properties !== undefined && {
        type: typeAs('object', schema),
        properties: properties[name].properties,
      }),
      ...(properties[name]?.items !== undefined && { items: properties[name].items }),
    }
    const needed = (owner.required as string[] | undefined) ?? []
    if (required && !needed.includes(name)) owner.required = [...needed, name]
    return
  }
  properties[name] ??= { type: 'object', properties: {} }
  const inner = properties[name]
  const mayBeObject = inner.type === undefined || [inner.type].flat().includes('array')
  if (rest[0] !== '*' && mayBeObject && inner.items === undefined) inner.type = typeAs('object', inner)
  // `'author.name' => 'required'` needs an author, too.
  const needed = (owner.required as string[] | undefined) ?? []
  if (required && rest[0] !== '*' && !needed.includes(name)) owner.required = [...needed, name]
  place(inner, rest, schema, required)
}

/** What tells itself apart needs no key. */
const namesItself = /^(?:id|code|key|slug|locale|lang(?:uage)?)(?:_|$)/i

/**
 * `labels.*` stands for any key, and `labels` may have one for each language: `{ en: 'Car' }`. A list of `locales` that
 * holds plain values holds the languages themselves.
 */
export function withMaps(schema: JsonObject, program: Program): JsonObject {
  const inner = (one: unknown) => withMaps(recordOf(one), program)
  const properties = Object.entries(recordOf(schema.properties)).map(([name, one]) => {
    const { items, minItems, maxItems, properties: own, ...rest } = inner(one)
    const held = Object.keys(recordOf(recordOf(items).properties))
    const isByLanguage =
      program.namedByLanguage.has(name) &&
      (held.length > 0 ? !held.some((one) => namesItself.test(one)) : !/locale|lang/i.test(name))
    const isMap =
      (isByLanguage || (program.keyedInPages.has(name) && !held.some((one) => /(?:^|_)id$/.test(one)))) &&
      [rest.type].flat().includes('array') &&
      Object.keys(recordOf(own)).length === 0
    if (!isMap) return [name, inner(one)]
    const limits = {
      ...(minItems !== undefined && { minProperties: minItems }),
      ...(maxItems !== undefined && { maxProperties: maxItems }),
    }
    return [name, { ...rest, ...limits, type: typeAs('object', rest), additionalProperties: items ?? {} }]
  })
  return {
    ...schema,
    ...(schema.properties !== undefined && { properties: Object.fromEntries(properties) }),
    ...(schema.items !== undefined && { items: inner(schema.items) }),
  }
}

export const listOfTexts = (value: Value | undefined): string[] =>
  itemsOf(value).flatMap((one) => plainTextOf(one) ?? [])
