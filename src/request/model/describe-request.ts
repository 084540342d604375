import { isJsonType } from '../../base/media-type'
import { hasBraces } from '../../base/names-in-braces'
import { tryJson } from '../../base/try-json'
import type { Operation, Parameter, Schema } from '../../openapi/document'
import { groupBy } from '../../openapi/import/group-by'
import { schemaOf, typedValue } from '../../openapi/import/infer-schema'
import { readPairs } from '../../openapi/import/read-address'
import { type FormFieldRow, isFormType, parseFormRows } from './form-rows'
import type { SavedDebugRequest } from './saved-debug-request'

/**
 * What an operation says of a request that nobody has documented: the names and types of what it sends. The values stay
 * with the request, as some of them are secret.
 */
export function describeRequest({
  url,
  parameters,
  body,
  bodyType,
}: SavedDebugRequest): Pick<Operation, 'parameters' | 'requestBody'> {
  const schema = body.trim() && bodySchema(body, bodyType)
  return {
    parameters: [...parameters, ...queryParameters(url, parameters)],
    ...(schema && { requestBody: { content: { [bodyType]: { schema } } } }),
  }
}

function queryParameters(url: string, parameters: readonly Parameter[]): Parameter[] {
  const [, query = ''] = /^[^?#]*\?([^#]*)/.exec(url) ?? []
  const isKnown = (name: string) => parameters.some((known) => known.in === 'query' && known.name === name)
  return [...groupBy(readPairs(query), ({ name }) => name)]
    .filter(([name]) => name.trim() && !hasBraces(name) && !isKnown(name))
    .map(([name, pairs]) => ({ name, in: 'query', schema: fieldSchema(pairs) }))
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
