import { type JsonObject, recordOf } from '../../../base/record'
import { allOf, itemsOf, membersOf, oneOf, plainTextOf, type Value } from '../../program/values'

// `['email' => 'required|email|max:80', 'tags.*' => 'string']`: the rules that a request has to keep, as a schema.

const kinds: Record<string, JsonObject> = {
  string: { type: 'string' },
  integer: { type: 'integer' },
  int: { type: 'integer' },
  numeric: { type: 'number' },
  decimal: { type: 'number' },
  boolean: { type: 'boolean' },
  accepted: { type: 'boolean' },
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

/** What a column holds: `exists:users,id` is as much as that it is one of its values. */
export type ColumnAt = (table: string, column: string) => JsonObject | undefined

/** The rules of one field: in a text, or as a list of texts and objects. */
function rulesIn(value: Value): string[] {
  const one = oneOf(value)
  if (one.is === 'list') return one.items.flatMap(rulesIn)
  if (one.is === 'outside') {
    // `Rule::in(['a', 'b'])`, `Password::min(8)`
    const data = one.data
    if (one.path === ofColumn) return [String(data)]
    // Which choices there are, only the running program knows.
    if (Array.isArray(data) && data.length === 0) return []
    return Array.isArray(data)
      ? [`in:${data.join(',')}`]
      : /Password/.test(one.path)
        ? ['password']
        : /Email/.test(one.path)
          ? ['email']
          : []
  }
  return plainTextOf(one)?.split('|') ?? []
}

function fieldSchema(field: string, rules: readonly string[], columnAt: ColumnAt): JsonObject {
  const schema: JsonObject = {}
  const named = rules.map((rule) => /^([^:]+):?(.*)$/s.exec(rule) ?? ['', rule, ''])
  for (const [, name = '', argument = ''] of named) {
    const [table = '', column = field] = /^(?:exists|unique)$/.test(name) ? argument.split(',') : []
    const { type, format } = (table && columnAt(table, column)) || {}
    Object.assign(schema, typeof type === 'string' && { type }, format === 'uuid' && { format })
  }
  for (const [, name] of named)
    Object.assign(
      schema,
      kinds[name!] && { ...kinds[name!], ...(schema.format ? { format: schema.format } : {}) },
    )
  if (schema.type === undefined) schema.type = 'string'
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
  return rules.includes('nullable') ? { ...schema, type: [schema.type, 'null'] } : schema
}

export function schemaOfRules(value: Value | undefined, columnAt: ColumnAt): JsonObject {
  const root: JsonObject = { type: 'object', properties: {} }
  for (const one of allOf(value)) {
    for (const [path, rule] of membersOf(one)) {
      const rules = rulesIn(rule)
      const parts = path.split('.')
      const schema = fieldSchema(parts.at(-1)!, rules, columnAt)
      // `if ($this->user()->hasPassword()) $rules['password'] = 'required';`
      const isForSome = one.is === 'object' && one.optional?.has(path) === true
      const isNeeded = rules.includes('required') && !isForSome
      place(root, parts, schema, isNeeded)
      // `confirmed` requires the value a second time, as for a new password.
      if (rules.includes('confirmed')) place(root, `${path}_confirmation`.split('.'), schema, isNeeded)
    }
  }
  return root
}

/** `address.city` stands in an object, `tags.*` is what a list holds. */
function place(
  owner: JsonObject,
  [name = '', ...rest]: string[],
  schema: JsonObject,
  required: boolean,
): void {
  if (name === '*') {
    owner.type = 'array'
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
        type: 'object',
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
  if (rest[0] !== '*' && inner.type === 'array' && inner.items === undefined) inner.type = 'object'
  // `'author.name' => 'required'` needs an author, too.
  const needed = (owner.required as string[] | undefined) ?? []
  if (required && rest[0] !== '*' && !needed.includes(name)) owner.required = [...needed, name]
  place(inner, rest, schema, required)
}

export const listOfTexts = (value: Value | undefined): string[] =>
  itemsOf(value).flatMap((one) => plainTextOf(one) ?? [])
