import { isJsonType } from '../../base/media-type'
import { isRecord } from '../../base/record'
import type { OpenApiDocument, Operation, RequestBody, Response } from '../document'
import { fragmentKeys, fragmentTo } from '../json-pointer'
import { dereference } from '../references/resolve-reference'
import { schemaHome } from '../schema-home'

/** A body that is one of the schemas that the document names, or a list of it. */
export interface NamedBody {
  schema: string
  isList: boolean
}

export interface NamedBodies {
  requestBody?: NamedBody | undefined
  responseBody?: NamedBody | undefined
}

/** The content of a request or a response. */
export function namedContent(
  document: OpenApiDocument,
  { schema, isList }: NamedBody,
  type = 'application/json',
) {
  const reference = { $ref: `#${fragmentTo([...schemaHome(document), schema])}` }
  return { [type]: { schema: isList ? { type: 'array', items: reference } : reference } }
}

/** The operation with these bodies; one that is not given stays. */
export function withNamedBodies(
  document: OpenApiDocument,
  operation: Operation,
  { requestBody, responseBody }: NamedBodies,
): Operation {
  const [status, response] = successOf(document, operation)
  return {
    ...operation,
    ...(requestBody && { requestBody: withBody(document, requestOf(document, operation), requestBody) }),
    ...(responseBody && {
      responses: { ...operation.responses, [status]: withBody(document, response, responseBody) },
    }),
  }
}

/** What the bodies are now; "unnamed" for a schema of their own. */
export function bodiesOf(document: OpenApiDocument, operation: Operation) {
  return {
    requestBody: bodyOf(document, requestOf(document, operation)),
    responseBody: bodyOf(document, successOf(document, operation)[1]),
  }
}

const requestOf = (document: OpenApiDocument, { requestBody }: Operation) =>
  dereference(requestBody ?? { required: true }, document) as RequestBody

/** What comes back when all went well, and its status; with 204 and 205 nothing does. */
function successOf(document: OpenApiDocument, { responses }: Operation): [string, Response] {
  const status = Object.keys(responses ?? {}).find((each) => /^2(?!0[45])/.test(each)) ?? '200'
  const response = responses?.[status] ?? { description: 'Successful response' }
  return [status, dereference(response, document) as Response]
}

/** The type whose schema is meant: JSON where there is any, else what the server has. */
const typeOf = ({ content = {} }: RequestBody | Response): string | undefined =>
  Object.keys(content).find(isJsonType) ?? Object.keys(content)[0]

function withBody<Holder extends RequestBody | Response>(
  document: OpenApiDocument,
  holder: Holder,
  body: NamedBody,
): Holder {
  // An example of what was there before would say otherwise.
  return { ...holder, content: { ...holder.content, ...namedContent(document, body, typeOf(holder)) } }
}

function bodyOf(
  document: OpenApiDocument,
  holder: RequestBody | Response,
): NamedBody | 'unnamed' | undefined {
  const type = typeOf(holder)
  if (type === undefined) return undefined
  const schema = holder.content?.[type]?.schema
  const isList = isRecord(schema) && schema.type === 'array'
  const named = isList ? schema.items : schema
  const keys = isRecord(named) && typeof named.$ref === 'string' ? fragmentKeys(named.$ref.slice(1)) : []
  const home = schemaHome(document)
  const isHere = keys.length === home.length + 1 && home.every((key, place) => keys[place] === key)
  return isHere ? { schema: keys.at(-1)!, isList } : 'unnamed'
}
