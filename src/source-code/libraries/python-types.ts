import type { JsonObject } from '../../base/record'
import type { TypeCode } from '../code'
import type { Meaning } from '../program/meanings'
import type { Tracing } from '../program/natives'
import { Shape } from '../program/shape'
import { decided, itemsOf, list, oneOf, shaped, type Typed, type Value } from '../program/values'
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

type Defined = Extract<Meaning, { is: 'defined' }>

/** A class of the program, which builds on nothing that the language brings along */
function isThing(tracer: Tracing, typed: Typed, depth = 0): boolean {
  const of = tracer.meanings.of(typed)
  if (of.is === 'foreign') return !known.has(of.name.split('.').at(-1)!)
  if (of.is !== 'defined' || depth > 6) return false
  return tracer.meanings.bases(of).every((base) => isThing(tracer, base, depth + 1))
}

/** `return {'message': 'Gone'}, 410` */
const isAnswerWithStatus = (value: Value): boolean => {
  const [, status] = itemsOf(value)
  return status?.is === 'constant' && Number(status.value) >= 100 && Number(status.value) < 600
}

function typeOf(tracer: Tracing, value: Value): string | undefined {
  switch (value.is) {
    case 'text':
      return 'str'
    case 'list':
      return isAnswerWithStatus(value) ? 'tuple' : 'list'
    case 'object':
      return value.type ? undefined : 'dict'
    case 'shaped':
      return kindOf(value.schema)
    case 'instance':
      return isThing(tracer, value.typed) ? 'thing' : undefined
    case 'outside':
      return kindOf(Shape.in(value)?.schema ?? {})
    default:
      return undefined
  }
}

const known = new Set([...Object.values(formats), ...Object.values(kinds), 'bytes', 'tuple', 'set'])
/** A number may be any of these, and a day with a time is a day, too. */
const alike = [
  ['int', 'float', 'bool'],
  ['datetime', 'date'],
  // They are written alike here.
  ['list', 'tuple', 'set'],
]

/** Whether a value is of a class of the program, or builds on it; nothing where it may be of one that does. */
function isOfClass(tracer: Tracing, value: Value, type: Value): boolean | undefined {
  const asked = oneOf(type)
  const typed = value.is === 'object' ? value.type : value.is === 'instance' ? value.typed : undefined
  const own = typed && tracer.meanings.of(typed)
  if (asked.is !== 'type' || value.is === 'either') return undefined
  const { code, module } = asked
  const askedType: Typed = { type: { is: 'named', name: code.name, of: [] }, module }
  if (own?.is === 'defined') {
    if (above(tracer, own).includes(code)) return true
    const meant = tracer.meanings.of(askedType)
    return meant.is === 'defined' && above(tracer, meant).includes(own.code) ? undefined : false
  }
  // Data that was written down, or an answer of the framework
  const isPlain =
    /^(?:text|list|constant)$/.test(value.is) || (value.is === 'object' && !typed && !value.like)
  const isResponse = value.is === 'outside' && value.path === 'response'
  return isThing(tracer, askedType) && (isPlain || isResponse) ? false : undefined
}

/** A class, and all of the program that it builds on. */
function above(tracer: Tracing, of: Defined, depth = 0): TypeCode[] {
  const bases = depth > 6 ? [] : tracer.meanings.bases(of)
  return [
    of.code,
    ...bases.flatMap((base) => {
      const meaning = tracer.meanings.of(base)
      return meaning.is === 'defined' && meaning.code !== of.code ? above(tracer, meaning, depth + 1) : []
    }),
  ]
}

export function isOfType(tracer: Tracing, value: Value | undefined, type: Value | undefined): Value {
  const asked = (type?.is === 'list' ? itemsOf(type) : [oneOf(type)]).map((one) =>
    one.is === 'outside' ? one.path.split('.').at(-1)! : '',
  )
  // `if not isinstance(ids, list): …`
  const isOpen = value?.is === 'input' && value.input.isPart && !value.input.schema
  if (isOpen && asked.length === 1 && asked[0] === 'list') value.input.resembles(list([]))
  const ofProgram = value && type && isOfClass(tracer, value, type)
  if (ofProgram !== undefined) return decided(ofProgram)
  const own = value && value.is !== 'either' ? typeOf(tracer, value) : undefined
  if (!own || asked.some((one) => !known.has(one))) return shaped(boolean)
  if (asked.includes(own)) return decided(true)
  // What lists and queries find is no tuple.
  if (own === 'list' && value?.is === 'list' && value.open) return decided(false)
  const isLike = alike.some((all) => all.includes(own) && asked.some((one) => all.includes(one)))
  return isLike ? shaped(boolean) : decided(false)
}
