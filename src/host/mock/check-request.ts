import type { IncomingHttpHeaders } from 'node:http'
import { mediaTypeOf } from '../../base/media-type'
import { isRecord, recordOf, textOf } from '../../base/record'
import { tryJson } from '../../base/try-json'
import { type OpenApiDocument, ownMember, type Parameter } from '../../openapi/document'
import { percentDecoded } from '../../openapi/json-pointer'
import { operationParameters, type PlacedOperation } from '../../openapi/reading/operations'
import { signInWays } from '../../openapi/reading/sign-in'
import { dereference } from '../../openapi/references/resolve-reference'
import { answerSchema } from '../../request/model/schemas/answer-schema'
import { schemaProblems } from '../judge/schema-problems'

/** A request as a mock got it. */
export interface ReceivedRequest {
  /** With its query. */
  url: string
  headers: IncomingHttpHeaders
  /** Undefined for one that is too long to be kept. */
  body: Buffer | undefined
}

const mostProblems = 10

/** In which ways a request is not as the document describes it. Values are not told: they may be secret. */
export function requestProblems(
  document: OpenApiDocument,
  placed: PlacedOperation,
  request: ReceivedRequest,
): string[] {
  const parameters = operationParameters(document, placed).flatMap((parameter) =>
    parameterProblems(document, parameter, placed.path, request),
  )
  const problems = [
    ...signInProblems(document, placed, request),
    ...parameters,
    ...bodyProblems(document, placed, request),
  ]
  return problems.slice(0, mostProblems)
}

/** Whether something is there for a way to sign in; a mock knows nobody's secrets. */
function signInProblems(
  document: OpenApiDocument,
  placed: PlacedOperation,
  request: ReceivedRequest,
): string[] {
  const missing = signInWays(document, placed).map((way) =>
    way.flatMap(({ scheme: { type, in: place, name: key } }) => {
      const isKey = type === 'apiKey'
      if (!isKey && !['http', 'oauth2', 'openIdConnect'].includes(textOf(type))) return []
      const [where, what] = isKey ? [textOf(place), textOf(key)] : ['header', 'Authorization']
      return sentValues(where, what, request)?.length === 0 ? [`${where} ${what} is missing to sign in`] : []
    }),
  )
  return missing.some(({ length }) => length === 0) ? [] : (missing[0] ?? [])
}

/** The texts that a request has under a name; undefined for a place that nobody knows. */
function sentValues(
  place: string,
  name: string,
  { url, headers }: ReceivedRequest,
  path = '',
): string[] | undefined {
  const { pathname, searchParams } = new URL(url, 'http://mock')
  switch (place) {
    case 'query':
      return searchParams.getAll(name)
    case 'header':
      return [headers[name.toLowerCase()] ?? []].flat()
    case 'cookie':
      return (headers.cookie ?? '')
        .split(/;\s*/)
        .filter((pair) => pair.startsWith(`${name}=`))
        .map((pair) => pair.slice(name.length + 1))
    case 'path': {
      // The server's own path stands before; a part of a segment, or several, are somebody else's to read.
      const segments = path.split('/')
      const at = path.includes('+}') ? -1 : segments.indexOf(`{${name}}`)
      const text = at < 0 ? undefined : pathname.split('/').at(at - segments.length)
      return text === undefined ? undefined : [percentDecoded(text) ?? text]
    }
  }
}

function parameterProblems(
  document: OpenApiDocument,
  { name = '', in: place = '', required, schema, style, content }: Parameter,
  path: string,
  request: ReceivedRequest,
): string[] {
  const values = sentValues(place, name, request, path)
  // Of these headers the document speaks elsewhere, or not at all.
  const isOther = place === 'header' && /^(?:accept|authorization|content-type)$/i.test(name)
  if (!values || isOther) return []
  const described = recordOf(dereference(schema, document))
  const isPlain = ['form', 'simple', undefined].includes(style)
  const isSpread = content !== undefined || !isPlain || isRecord(described.properties)
  if (values.length === 0) return required === true && !isSpread ? [`${place} ${name} is missing`] : []
  // What is spelled in another way than by its plain text is somebody else's to read.
  if (schema === undefined || isSpread) return []
  const items = values.length > 1 ? values : values[0]!.split(',')
  return readingProblems(schema, [values[0]!, items], document).map(
    (problem) => `${place} ${name}: ${problem}`,
  )
}

const ofOtherType = /^\/ must be (?:an? )?(?:string|number|integer|boolean|array|object|null)/

/** A text may stand for a number or a list: one way to read it has to fit. */
function readingProblems(
  schema: unknown,
  texts: readonly (string | string[])[],
  document: OpenApiDocument,
): string[] {
  const plain = (text: string) => tryJson(text) ?? text
  const readings = texts.flatMap((text) => [text, Array.isArray(text) ? text.map(plain) : plain(text)])
  const whole = requestSchema(schema, document)
  const found = readings.map((value) => schemaProblems(whole, value).problems)
  if (found.some(({ length }) => length === 0)) return []
  // A list of one is told what is wrong with the one, not that it is no list.
  return found.find((problems) => !problems.some((problem) => ofOtherType.test(problem))) ?? found[0]!
}

const requestSchema = (schema: unknown, document: OpenApiDocument) =>
  answerSchema(schema, document, 'request').schema

function bodyProblems(
  document: OpenApiDocument,
  { operation }: PlacedOperation,
  { headers, body }: ReceivedRequest,
): string[] {
  const described = dereference(operation.requestBody, document)
  const { required, content } = recordOf(described)
  if (!isRecord(content) || !body) return []
  if (body.length === 0) return required === true ? ['body is missing'] : []
  const type = mediaTypeOf(headers['content-type'] ?? '')
  const kinds = [type, `${type.split('/')[0]}/*`, '*/*']
  const names = Object.keys(content)
  const name = kinds.map((kind) => names.find((each) => mediaTypeOf(each) === kind)).find(Boolean)
  if (name === undefined) return [`body is ${type || 'of no kind'}, not ${names.join(' or ')}`]
  const schema = ownMember(dereference(content[name], document), 'schema')
  if (schema === undefined || !/[/+]json$/.test(type)) return []
  const value = tryJson(body.toString())
  if (value === undefined) return ['body is no JSON']
  const { problems } = schemaProblems(requestSchema(schema, document), value)
  return problems.map((problem) => `body: ${problem}`)
}
