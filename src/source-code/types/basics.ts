import { isRecord, type JsonObject, listOf } from '../../base/record'
import type { Argument, Expression, Field, Mark } from '../code'

export const string: JsonObject = { type: 'string' }
export const boolean: JsonObject = { type: 'boolean' }
export const number: JsonObject = { type: 'number' }
export const integer: JsonObject = { type: 'integer' }
export const anyObject: JsonObject = { type: 'object' }
const declared = Symbol('anything')
/** Any JSON at all, because the program says so: no gap to report. */
export const anything: JsonObject = Object.assign({}, { [declared]: true })
export const isAnything = (schema: JsonObject): boolean => declared in schema
const loose = Symbol('loose')
/** `Object value`: of a part deep in an answer that is all there is to say; what an answer is about is more than that. */
export const someObject: JsonObject = Object.assign({}, { [loose]: true })
/** `dict` of Python: an object of which only the code that fills it can tell more. */
export const someFields: JsonObject = Object.assign({ type: 'object' }, { [loose]: true })
export const isSomeObject = (schema: JsonObject): boolean => loose in schema
export const binary: JsonObject = { type: 'string', format: 'binary' }
export const format = (of: string): JsonObject => ({ type: 'string', format: of })
export const int32: JsonObject = { type: 'integer', format: 'int32' }
export const int64: JsonObject = { type: 'integer', format: 'int64' }
export const float: JsonObject = { type: 'number', format: 'float' }
export const double: JsonObject = { type: 'number', format: 'double' }

/** Each of the names with this value. */
export const each = <Value>(names: string, value: Value): Record<string, Value> =>
  Object.fromEntries(names.split(' ').map((name) => [name, value]))

export const markOf = (field: { marks: readonly Mark[] }, ...names: string[]): Mark | undefined =>
  field.marks.find(({ name }) => names.includes(name))

export const plain = (one: Expression | undefined): string | number | boolean | null | undefined => {
  if (one?.is === 'text') return one.value
  return one?.is === 'constant' ? one.value : undefined
}

/** What a mark is given under one of these names, or without any. */
export const argumentOf = (mark: Mark | undefined, ...names: string[]): Expression | undefined =>
  (
    mark?.args.find(({ name }) => name !== undefined && names.includes(name)) ??
    mark?.args.find(({ name }) => name === undefined)
  )?.value

export const namedArgument = (args: readonly Argument[], name: string) =>
  args.find((one) => one.name === name)?.value

export const textArgument = (mark: Mark | undefined, ...names: string[]): string | undefined => {
  const value = plain(argumentOf(mark, ...names))
  return typeof value === 'string' ? value : undefined
}

/** Limits that marks set, as a schema says them. */
export function limits(
  field: Field,
  known: Record<string, (mark: Mark) => JsonObject | undefined>,
): JsonObject {
  const found: JsonObject = {}
  for (const mark of field.marks) {
    const said = Object.hasOwn(known, mark.name) ? known[mark.name]!(mark) : undefined
    for (const [name, value] of Object.entries(said ?? {})) if (value !== undefined) found[name] = value
  }
  return found
}

export const described = (doc: string | undefined): JsonObject => (doc ? { description: doc } : {})

/** Digits belong to the word before them: `addressLine1` becomes `address_line1`. */
const wordsOf = (name: string): string[] => name.match(/[A-Z]+(?![a-z])\d*|[A-Z]?[a-z]+\d*|\d+/g) ?? [name]

/** A name in another spelling, as serializers call it. */
export function respelled(name: string, style: string): string {
  const words = wordsOf(name).map((word) => word.toLowerCase())
  const capital = (word: string) => word.charAt(0).toUpperCase() + word.slice(1)
  switch (style) {
    case 'camelCase':
      return words.map((word, index) => (index ? capital(word) : word)).join('')
    case 'PascalCase':
      return words.map(capital).join('')
    case 'snake_case':
      return words.join('_')
    case 'SCREAMING_SNAKE_CASE':
      return words.join('_').toUpperCase()
    case 'kebab-case':
      return words.join('-')
    case 'lowercase':
      return name.toLowerCase()
    case 'UPPERCASE':
      return name.toUpperCase()
    default:
      return name
  }
}

/** The methods that code calls, however deep within. */
export function* callsIn(code: unknown): Generator<{ name: string; args: readonly Argument[] }> {
  if (Array.isArray(code)) for (const part of code) yield* callsIn(part)
  if (!isRecord(code)) return
  const { is, to, args } = code
  if (is === 'call' && isRecord(to) && typeof to.name === 'string')
    yield { name: to.name, args: listOf(args) as Argument[] }
  for (const part of Object.values(code)) yield* callsIn(part)
}
