import { mediaTypeOf } from '../../../base/media-type'
import { isRecord, type JsonObject, textOf } from '../../../base/record'
import {
  type MediaType,
  type OpenApiDocument,
  type Operation,
  ownMember,
  type Response,
  type Schema,
} from '../../../openapi/document'
import { dereference } from '../../../openapi/references/resolve-reference'

/** What an OpenAPI `content` says of a media type, its ranges included. Of a stream: one event of it. */
export function schemaForMediaType(content: unknown, contentType: string): Schema | undefined {
  if (!isRecord(content)) return undefined
  const type = mediaTypeOf(contentType)
  // A document may write "application/json; charset=utf-8", too.
  const name = Object.keys(content).find((each) => mediaTypeOf(each) === type)
  const found = content[name ?? `${type.split('/')[0]}/*`] ?? content['*/*']
  const { itemSchema, schema } = (isRecord(found) ? found : {}) as MediaType
  return itemSchema ?? schema
}

export function requestSchemaFor(
  { requestBody }: Operation,
  contentType: string,
  document: OpenApiDocument,
): Schema | undefined {
  const body = dereference(requestBody, document)
  return isRecord(body) ? schemaForMediaType(body.content, contentType) : undefined
}

/** @param status absent before there was an answer: then only what holds for all of them counts */
export function responseSchemaFor(
  { responses }: Operation,
  status: number | undefined,
  contentType: string,
  document: OpenApiDocument,
): Schema | undefined {
  if (!isRecord(responses)) return undefined
  const code = String(status ?? '')
  const written = (code && (responses[code] ?? responses[`${code[0]}XX`])) || responses.default
  const response = dereference(written, document) as Response | undefined
  return isRecord(response) ? schemaForMediaType(response.content, contentType) : undefined
}

const pruned = { request: new WeakMap<object, Schema>(), response: new WeakMap<object, Schema>() }

/** Nobody has to send what the server makes up, nor to get back what it keeps to itself. */
export function pruneSchemaForDirection(schema: Schema, direction: 'request' | 'response'): Schema {
  if (typeof schema === 'boolean') return schema
  const known = pruned[direction].get(schema)
  if (known) return known
  const absent = direction === 'request' ? 'readOnly' : 'writeOnly'
  const prune = (value: unknown): unknown => {
    if (Array.isArray(value)) return value.map(prune)
    if (!isRecord(value)) return value
    const result: JsonObject = Object.fromEntries(
      Object.entries(value).map(([key, each]) => [key, prune(each)]),
    )
    const { required, properties } = value
    if (Array.isArray(required) && isRecord(properties)) {
      result.required = required.filter((name) => {
        const property = ownMember(properties, textOf(name))
        return !isRecord(property) || !property[absent]
      })
    }
    return result
  }
  const copy = prune(schema) as Schema
  pruned[direction].set(schema, copy)
  return copy
}
