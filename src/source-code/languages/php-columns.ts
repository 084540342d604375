import { type Argument, type Expression, type Mark, named, type Type } from '../code'

// Properties of Doctrine's entities may have no type but that of their column, or of what they are related to.

const kinds: readonly (readonly [RegExp, string])[] = [
  [/^(?:string|text|guid|uuid|ulid|ascii_string|decimal)$/, 'string'],
  [/^(?:integer|smallint|bigint)$/, 'int'],
  [/^boolean$/, 'bool'],
  [/^(?:smallfloat|float)$/, 'float'],
  [/^(?:date|time|vardate)/, 'DateTime'],
  [/^(?:json|array|simple_array)$/, 'array'],
]

/** `'text'`, `Types::TEXT` */
const wordIn = (value: Expression | undefined): string | undefined =>
  value?.is === 'text' ? value.value : value?.is === 'member' ? value.name.toLowerCase() : undefined

export function columnType(marks: readonly Mark[]): Type | undefined {
  const about = (pattern: RegExp) => marks.find(({ name }) => pattern.test(name))?.args
  const part = (args: readonly Argument[] | undefined, name: string) =>
    args?.find((one) => one.name === name)?.value
  const other = part(about(/^(?:ManyToOne|OneToOne)$/), 'targetEntity')
  if (other?.is === 'type') return other.type
  const column = about(/^Column$/)
  if (!column) return undefined
  const said = part(column, 'type')
  // Without a type it is a text.
  const word = said ? wordIn(said) : 'string'
  const kind = kinds.find(([pattern]) => word && pattern.test(word))?.[1]
  const isNullable = part(column, 'nullable')
  if (!kind) return undefined
  return isNullable?.is === 'constant' && isNullable.value === true
    ? { is: 'nullable', of: named(kind) }
    : named(kind)
}
