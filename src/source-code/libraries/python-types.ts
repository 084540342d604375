import type { JsonObject } from '../../base/record'
import { Shape } from '../program/shape'
import { decided, itemsOf, list, oneOf, shaped, type Value } from '../program/values'
import { boolean } from '../types/basics'

// `isinstance(value, dict)`, where it is known what the value is.

const formats: Record<string, string> = { 'date-time': 'datetime', date: 'date', time: 'time', uuid: 'UUID' }
const kinds: Record<string, string> = {
  string: 'str',
  integer: 'int',
  number: 'float',
  boolean: 'bool',
  object: 'dict',
  array: 'list',
}

/** What Python calls data of this schema, if it is of one kind alone. */
function kindOf({ type, format }: JsonObject): string | undefined {
  if (typeof type !== 'string') return undefined
  return formats[`${format}`] ?? kinds[type]
}

function typeOf(value: Value): string | undefined {
  switch (value.is) {
    case 'text':
      return 'str'
    case 'list':
      return 'list'
    case 'object':
      return value.type ? undefined : 'dict'
    case 'shaped':
      return kindOf(value.schema)
    case 'outside':
      return kindOf(Shape.in(value)?.schema ?? {})
    default:
      return undefined
  }
}

const known = new Set([...Object.values(formats), ...Object.values(kinds), 'bytes'])
/** A number may be any of these, and a day with a time is a day, too. */
const alike = [
  ['int', 'float', 'bool'],
  ['datetime', 'date'],
]

export function isOfType(value: Value | undefined, type: Value | undefined): Value {
  const asked = (type?.is === 'list' ? itemsOf(type) : [oneOf(type)]).map((one) =>
    one.is === 'outside' ? one.path.split('.').at(-1)! : '',
  )
  // `if not isinstance(ids, list): …`
  if (value?.is === 'input' && value.input.isPart && asked.length === 1 && asked[0] === 'list')
    value.input.resembles(list([]))
  const own = value && value.is !== 'either' ? typeOf(value) : undefined
  if (!own || asked.some((one) => !known.has(one))) return shaped(boolean)
  if (asked.includes(own)) return decided(true)
  const isLike = alike.some((all) => all.includes(own) && asked.some((one) => all.includes(one)))
  return isLike ? shaped(boolean) : decided(false)
}
