import { randomInt, randomUUID } from 'node:crypto'
import { isRecord } from '../../base/record'
import type { OpenApiDocument } from '../../openapi/document'
import { exampleMaker } from '../../openapi/example-value/example-maker'
import { isOncePerRequest } from '../../openapi/judge/once-per-request'
import { operationParameters, type PlacedOperation } from '../../openapi/reading/operations'
import { partsOf } from '../../openapi/schemas/parts-of'
import { requestSchemaFor } from '../../request/model/schemas/operation-schemas'
import type { SnippetRequest } from '../../snippets/request'

/**
 * The request with values of its own where a server takes each only once: what tells a repetition from a new request, and
 * the name of a thing that whoever makes it chooses. With the document's examples, a second test would meet the first
 * one, and "add the customer 1" might be said of a real one.
 */
export function withFreshValues(
  document: OpenApiDocument,
  placed: PlacedOperation,
  request: SnippetRequest,
): SnippetRequest {
  const { fitted } = exampleMaker(document)
  const fresh = (value: unknown, schema: unknown, name: string) =>
    fitted(typeof value === 'number' ? randomInt(2 ** 24, 2 ** 31) : freshText(value), schema, {
      name,
      side: 'request',
    })

  const described = operationParameters(document, placed)
  const parameters = request.parameters.map((parameter) => {
    const { name, in: place, value } = parameter
    if (place === 'path' || !isOncePerRequest(name)) return parameter
    const schema = described.find((each) => each.name === name && each.in === place)?.schema
    return { ...parameter, value: fresh(value, schema, name) }
  })
  const { body } = request
  const chosen = new Set(placed.method === 'post' ? namesBelow(document, placed.path) : [])
  const isFresh = (name: string) => isOncePerRequest(name) || chosen.has(name)
  const schema = requestSchemaFor(placed.operation, body?.mediaType ?? '', document)
  const value = isRecord(body?.value)
    ? Object.fromEntries(
        Object.entries(body.value).map(([name, member]) => [
          name,
          isFresh(name) ? fresh(member, memberSchema(schema, name, document), name) : member,
        ]),
      )
    : body?.value
  return {
    ...request,
    parameters,
    headers: parameters.filter((each) => each.in === 'header'),
    ...(body && { body: { ...body, value } }),
  }
}

/** What the things of a collection are called: by the name in their path, or "id" where that ends so. */
const namesBelow = (document: OpenApiDocument, path: string): string[] =>
  Object.keys(document.paths ?? {}).flatMap((other) => {
    const start = `${path.replace(/\/$/, '')}/{`
    const name = other.startsWith(start) ? other.slice(start.length).split('}')[0]! : undefined
    return name === undefined ? [] : /id$/i.test(name) ? [name, 'id'] : [name]
  })

const memberSchema = (schema: unknown, name: string, document: OpenApiDocument): unknown =>
  partsOf(schema, document)
    .map(({ properties }) => (isRecord(properties) ? properties[name] : undefined))
    .find((each) => each !== undefined)

/** Longer texts end otherwise; a number may be written as a text. */
function freshText(value: unknown): string {
  const text = String(value ?? '')
  if (/^\d+$/.test(text)) return String(randomInt(2 ** 24, 2 ** 31))
  return text === '' || /^[\da-f-]{32,36}$/i.test(text) ? randomUUID() : `${text}-${randomUUID().slice(0, 8)}`
}
