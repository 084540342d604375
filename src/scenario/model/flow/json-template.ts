import { inBraces, onlyNameInBraces, type ValueFor } from '../../../base/names-in-braces'
import { isRecord, type JsonObject, listOf } from '../../../base/record'
import { tryJson } from '../../../base/try-json'
import { ownMember } from '../../../openapi/document'
import { choicesOf } from '../../../openapi/schemas/parts-of'

/**
 * A body as JSON text whose variables are still to be filled in. In a plan every {{name}} stands in a text; where the
 * document wants a number, a list or whatever else is no text, it loses its quotes. A value that is none of these keeps
 * them: somebody may want to see it refused. One that is empty is null where that is allowed; else its member is left out,
 * and fails where it has to be there.
 *
 * @param isOpen a script may still give the empty ones a value
 */
export function jsonTemplate(
  body: unknown,
  schema: unknown,
  document: JsonObject,
  valueFor: ValueFor,
  isOpen = false,
): string {
  const write = (value: unknown, schemas: readonly unknown[]): string | undefined => {
    const inner = (key?: string) => [...new Set(schemas.flatMap((each) => schemasOf(each, document, key)))]
    if (Array.isArray(value)) {
      return `[${value.flatMap((item) => write(item, inner()) ?? []).join()}]`
    }
    if (isRecord(value)) {
      const members = Object.entries(value).flatMap(([key, member]) => {
        const written = write(member, inner(key))
        if (written !== undefined) return `${JSON.stringify(key)}:${written}`
        if (schemas.some((each) => listOf(ownMember(each, 'required')).includes(key))) {
          throw new Error(`The value of "${key}" is empty.`)
        }
        return []
      })
      return `{${members.join()}}`
    }
    const name = typeof value === 'string' ? onlyNameInBraces(value) : undefined
    const text = name && valueFor(name)
    const types = typesOf(schemas)
    if (!isOpen && text !== undefined && isEmptyCell(text)) {
      if (types.includes('null')) return 'null'
      if (types.length > 0 && !types.includes('string')) return undefined
    }
    return name && isBare(text, types) ? inBraces(name) : (JSON.stringify(value) ?? 'null')
  }
  return write(body, choicesOf(schema, document)) ?? 'null'
}

/** Databases and tables write nothing in these ways. */
export const isEmptyCell = (text: string): boolean => /^(?:null)?$/i.test(text.trim())

/** What a schema says of a member or, without a key, of the items. */
const schemasOf = (schema: unknown, document: JsonObject, key?: string): JsonObject[] => {
  const inner =
    key === undefined
      ? ownMember(schema, 'items')
      : (ownMember(ownMember(schema, 'properties'), key) ?? ownMember(schema, 'additionalProperties'))
  return choicesOf(inner, document)
}

/** Allowed values tell their type, too. */
export const typesOf = (schemas: readonly unknown[]): unknown[] =>
  schemas.flatMap((schema) => {
    const allowed = [listOf(ownMember(schema, 'enum')), ownMember(schema, 'const') ?? []].flat()
    const types =
      ownMember(schema, 'type') ?? allowed.map((value) => (value === null ? 'null' : typeof value))
    return [types, ownMember(schema, 'nullable') === true ? 'null' : []].flat()
  })

/** Whether a value goes without quotes; one that a script has yet to make does, too. */
function isBare(text: string | undefined, types: readonly unknown[]): boolean {
  if (types.length === 0 || types.includes('string')) return false
  if (!text) return types.some((type) => type !== 'null')
  const value = tryJson(text)
  const kind = value === null ? 'null' : Array.isArray(value) ? 'array' : typeof value
  return types.includes(kind) || (kind === 'number' && types.includes('integer'))
}
