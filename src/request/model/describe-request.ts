import { isJsonType } from '../../base/media-type'
import { hasBraces } from '../../base/names-in-braces'
import { tryJson } from '../../base/try-json'
import type { Operation, Parameter, Schema } from '../../openapi/document'
import { groupBy } from '../../openapi/import/group-by'
import { schemaOf, typedValue } from '../../openapi/import/infer-schema'
import { readSentFields } from './credentials-of-request'
import { type FormFieldRow, isFormType, parseFormRows } from './form-rows'
import { parameterKey, type SavedDebugRequest } from './saved-debug-request'

/**
 * What an operation says of a request that nobody has documented: the names and types of what it sends. The values stay
 * with the request, as some of them are secret.
 */
export function describeRequest(
  request: SavedDebugRequest,
): Pick<Operation, 'requestBody'> & { parameters: Parameter[] } {
  const { body, bodyType } = request
  const schema = body.trim() && bodySchema(body, bodyType)
  return {
    parameters: describeParameters(request),
    ...(schema && { requestBody: { content: { [bodyType]: { schema } } } }),
  }
}

/** Those of its rows that an API could ask for, and what was typed without a row. */
export function describeParameters(
  request: Pick<SavedDebugRequest, 'url' | 'parameters' | 'values'>,
): Parameter[] {
  const { parameters: sent } = readSentFields(request)
  const isSame = (parameter: Parameter) => (field: { in: string; name: string }) =>
    parameter.in === field.in && parameter.name === field.name
  const rows = request.parameters.filter(
    (parameter) => !/^(?:query|header|cookie)$/.test(parameter.in ?? '') || sent.some(isSame(parameter)),
  )
  const typed = sent.filter(
    (field) => field.name.trim() && !hasBraces(field.name) && !rows.some((row) => isSame(row)(field)),
  )
  return [
    ...rows,
    ...[...groupBy(typed, (field) => parameterKey(field.in, field.name)).values()].map((fields) => {
      const [{ name, in: place }] = fields as [(typeof fields)[0]]
      return { name, in: place, schema: fieldSchema(fields) }
    }),
  ]
}

/** The names and types of what a body holds. */
export function bodySchema(body: string, bodyType: string): Schema {
  if (isFormType(bodyType)) {
    const fields = groupBy(
      parseFormRows(body).filter(({ key, enabled }) => key && enabled),
      ({ key }) => key,
    )
    const properties = Object.fromEntries([...fields].map(([key, rows]) => [key, fieldSchema(rows)]))
    return { type: 'object', properties }
  }
  if (!isJsonType(bodyType)) return { type: 'string' }
  const value = tryJson(body)
  if (value === undefined) return {}
  // A variable stands in quotes there, and is text. Before 3.1 there is but one type, and none for null.
  return JSON.parse(JSON.stringify(schemaOf(value, () => false)), (key, member) =>
    key === 'type' && (Array.isArray(member) || member === 'null') ? undefined : member,
  )
}

/** Of a field that is sent once or several times. */
function fieldSchema(fields: readonly Pick<FormFieldRow, 'value' | 'file'>[]): Schema {
  const [{ value, file }] = fields as [Pick<FormFieldRow, 'value' | 'file'>]
  const schema = file ? { type: 'string', format: 'binary' } : schemaOf(typedValue(value))
  const isSame = fields.every((field) => schemaOf(typedValue(field.value)).type === schema.type)
  return fields.length > 1 ? { type: 'array', items: file || isSame ? schema : { type: 'string' } } : schema
}
