import type { IncomingHttpHeaders } from 'node:http'
import { mediaTypeOf } from '../../base/media-type'
import { isRecord, recordOf } from '../../base/record'
import { tryJson } from '../../base/try-json'
import { type OpenApiDocument, ownMember, type Parameter } from '../../openapi/document'
import { operationParameters, type PlacedOperation } from '../../openapi/operations-of'
import { dereference } from '../../openapi/references/resolve-reference'
import { answerSchema } from '../../request/model/schemas/answer-schema'
import { pruneSchemaForDirection } from '../../request/model/schemas/operation-schemas'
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
    parameterProblems(document, parameter, request),
  )
  return [...parameters, ...bodyProblems(document, placed, request)].slice(0, mostProblems)
}

function parameterProblems(
  document: OpenApiDocument,
  { name = '', in: place = '', required, schema, style, content }: Parameter,
  { url, headers }: ReceivedRequest,
): string[] {
  const query = new URL(url, 'http://mock').searchParams
  const sent: Record<string, () => string[]> = {
    query: () => query.getAll(name),
    header: () => [headers[name.toLowerCase()] ?? []].flat(),
    cookie: () =>
      (headers.cookie ?? '')
        .split(/;\s*/)
        .filter((pair) => pair.startsWith(`${name}=`))
        .map((pair) => pair.slice(name.length + 1)),
  }
  const values = sent[place]?.()
  // Of these headers the document speaks elsewhere, or not at all.
  const isOther = place === 'header' && /^(?:accept|authorization|content-type)$/i.test(name)
  if (!values || isOther) return []
  const described = recordOf(dereference(schema, document))
  const isSpread = content !== undefined || style !== undefined || isRecord(described.properties)
  if (values.length === 0) return required === true && !isSpread ? [`${place} ${name} is missing`] : []
  // What is spelled in another way than by its plain text is somebody else's to read.
  if (schema === undefined || isSpread) return []
  const items = values.length > 1 ? values : values[0]!.split(',')
  return readingProblems(schema, [values[0]!, items], document).map(
    (problem) => `${place} ${name}: ${problem}`,
  )
}

/** A text may stand for a number or a list: one way to read it has to fit. */
function readingProblems(
  schema: unknown,
  texts: readonly (string | string[])[],
  document: OpenApiDocument,
): string[] {
  const plain = (text: string) => tryJson(text) ?? text
  const readings = texts.flatMap((text) => [text, Array.isArray(text) ? text.map(plain) : plain(text)])
  const whole = requestSchema(schema, document)
  const found = readings.map((value) => schemaProblems(whole, value).problems ?? [])
  return found.some(({ length }) => length === 0) ? [] : found[0]!
}

const requestSchema = (schema: unknown, document: OpenApiDocument) =>
  pruneSchemaForDirection(answerSchema(schema, document).schema, 'request')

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
  const { problems = [] } = schemaProblems(requestSchema(schema, document), value)
  return problems.map((problem) => `body: ${problem}`)
}
