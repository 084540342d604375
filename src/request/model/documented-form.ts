import { newId } from '../../base/id'
import { isRecord, recordOf } from '../../base/record'
import type { OpenApiDocument, Schema } from '../../openapi/document'
import { exactJson } from '../../openapi/exact-json'
import { isFileSchema } from '../../openapi/file-schema'
import { dereference } from '../../openapi/references/resolve-reference'
import type { FormFieldRow } from './form-rows'
import { parameterExample } from './parameter-example'

/**
 * The rows of a form as documented: what its example fills in, then the other fields that its schema names. Of these,
 * an optional one without a value stays off until it is filled in.
 */
export function documentedFormRows(
  schema: unknown,
  example: unknown,
  document: OpenApiDocument,
): FormFieldRow[] {
  const { properties, required } = fieldsOf(schema, document)
  const isOfServer = (key: string) => recordOf(dereference(properties.get(key), document)).readOnly === true
  const given = Object.entries(isRecord(example) ? example : {}).filter(([key]) => !isOfServer(key))
  for (const [key] of given) properties.delete(key)

  /** A list goes out as one field for each of its items. */
  const filledIn = (key: string, value: unknown): FormFieldRow[] =>
    [value].flat().map((item) => ({
      id: newId(),
      key,
      value: typeof item === 'string' ? item : exactJson(item, document),
      enabled: true,
    }))
  const toFillIn = (key: string, written: unknown): FormFieldRow[] => {
    const property = dereference(written, document)
    const { readOnly, items } = isRecord(property) ? property : {}
    if (readOnly === true) return []
    const isFile = isFileSchema(property) || isFileSchema(dereference(items, document))
    const value = isFile ? undefined : parameterExample({ schema: property as Schema }, document)
    if (value !== undefined) return filledIn(key, value)
    return [{ id: newId(), key, value: '', enabled: required.has(key), ...(isFile && { file: true }) }]
  }
  return [
    ...given.flatMap(([key, value]) => filledIn(key, value)),
    ...[...properties].flatMap(([key, written]) => toFillIn(key, written)),
  ]
}

/** The fields of an object, with those of all that it is composed of. */
function fieldsOf(schema: unknown, document: OpenApiDocument) {
  const properties = new Map<string, unknown>()
  const required = new Set<unknown>()
  const read = new Set<unknown>()
  function add(written: unknown) {
    const part = dereference(written, document)
    if (!isRecord(part) || read.has(part)) return
    read.add(part)
    if (Array.isArray(part.allOf)) part.allOf.forEach(add)
    for (const [key, property] of Object.entries(isRecord(part.properties) ? part.properties : {})) {
      properties.set(key, property)
    }
    for (const key of Array.isArray(part.required) ? part.required : []) required.add(key)
  }
  add(schema)
  return { properties, required }
}
