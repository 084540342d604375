import { parseConstValue, valueFromASTUntyped } from 'graphql'
import { tryJson } from '../../../base/try-json'
import {
  type GraphqlSchemaIndex,
  type GraphqlType,
  type InputValue,
  isRequiredInput,
  listItemType,
  namedTypeOf,
  type TypeRef,
} from './schema-index'

/** How one argument, one field of an input object or one item of a list is edited. */
export type ArgumentNode = { required: boolean } & (
  | { kind: 'scalar'; type: GraphqlType; defaultText: string }
  | { kind: 'object'; type: GraphqlType }
  | { kind: 'list'; itemType: TypeRef }
  | { kind: 'error'; message: string }
)

const deepest = 12

/** @param depth 0 for an argument, one more with each input object and list around it */
export function argumentNode(
  schema: GraphqlSchemaIndex,
  input: Pick<InputValue, 'type' | 'defaultValue'>,
  depth: number,
): ArgumentNode {
  const { type: ref, defaultValue } = input
  const required = isRequiredInput(input)
  const error = (message: string): ArgumentNode => ({ required, kind: 'error', message })
  if (depth > deepest) return error('Maximum nesting depth reached.')
  const name = namedTypeOf(ref)
  if (!name) return error('Argument has no named type.')
  const type = schema.types.get(name)
  if (!type) {
    return error(
      `Type "${name}" is missing from the schema. Check that the introspection query requests full type details.`,
    )
  }
  const itemType = listItemType(ref)
  if (itemType) return { required, kind: 'list', itemType }
  if (type.kind === 'INPUT_OBJECT') return { required, kind: 'object', type }
  return { required, kind: 'scalar', type, defaultText: defaultText(defaultValue) }
}

/** What the server takes when nothing is given, as people write it. */
function defaultText(literal: string | null | undefined): string {
  if (!literal?.trim()) return ''
  try {
    const value = valueFromASTUntyped(parseConstValue(literal))
    return typeof value === 'string' ? value : JSON.stringify(value)
  } catch {
    return ''
  }
}

/** What was typed, as the type wants it. What doesn't fit stays as typed: the server says what it thinks of it. */
export function coerceGraphqlScalar({ kind, name }: GraphqlType, value: string): unknown {
  const number = Number(value)
  if (kind === 'ENUM' || name === 'ID' || name === 'String') return value
  if (name === 'Int') return Number.isFinite(number) ? Math.trunc(number) : value
  if (name === 'Float') return Number.isFinite(number) ? number : value
  if (name === 'Boolean' && /^(true|false)$/i.test(value)) return value.toLowerCase() === 'true'
  // A scalar of the server's own may well hold a whole object.
  const json = /^\s*[[{]/.test(value) ? tryJson(value) : undefined
  return json ?? value
}
