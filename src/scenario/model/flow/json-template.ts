import { inBraces, onlyNameInBraces, type ValueFor } from '../../../base/names-in-braces'
import { isRecord, type JsonObject } from '../../../base/record'
import { tryJson } from '../../../base/try-json'
import { ownMember } from '../../../openapi/document'
import { partsOf } from '../../../openapi/schemas/parts-of'

/**
 * A body as JSON text whose variables are still to be filled in. In a plan every {{name}} stands in a text; where the
 * document wants a number or a boolean, it loses its quotes. A value that is neither keeps them: somebody may want to see
 * it refused.
 */
export function jsonTemplate(
  body: unknown,
  schema: unknown,
  document: JsonObject,
  valueFor: ValueFor,
): string {
  const write = (value: unknown, schemas: readonly unknown[]): string => {
    const inner = (key?: string) => schemas.flatMap((each) => schemasOf(each, document, key))
    if (Array.isArray(value)) return `[${value.map((item) => write(item, inner())).join()}]`
    if (isRecord(value)) {
      const members = Object.entries(value).map(
        ([key, member]) => `${JSON.stringify(key)}:${write(member, inner(key))}`,
      )
      return `{${members.join()}}`
    }
    const name = typeof value === 'string' ? onlyNameInBraces(value) : undefined
    return name && isBare(valueFor(name), typesOf(schemas))
      ? inBraces(name)
      : (JSON.stringify(value) ?? 'null')
  }
  return write(body, partsOf(schema, document))
}

/** What a schema says of a member or, without a key, of the items. */
const schemasOf = (schema: unknown, document: JsonObject, key?: string): JsonObject[] =>
  partsOf(
    key === undefined ? ownMember(schema, 'items') : ownMember(ownMember(schema, 'properties'), key),
    document,
  )

const typesOf = (schemas: readonly unknown[]): unknown[] =>
  schemas.flatMap((schema) => ownMember(schema, 'type') ?? [])

/** Whether a value goes without quotes; one that a script has yet to make does, too. */
function isBare(text: string | undefined, types: readonly unknown[]): boolean {
  const wanted = types.filter((type) => type === 'number' || type === 'integer' || type === 'boolean')
  if (wanted.length === 0 || types.includes('string')) return false
  if (!text) return true
  const kind = typeof tryJson(text)
  return kind === 'boolean'
    ? wanted.includes('boolean')
    : kind === 'number' && wanted.some((type) => type !== 'boolean')
}
