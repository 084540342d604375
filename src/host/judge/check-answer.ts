import { mediaTypeOf } from '../../base/media-type'
import { isRecord, type JsonObject, listOf, recordOf } from '../../base/record'
import { tryJson } from '../../base/try-json'
import type { ProtocolResponse } from '../../bridge/services/protocol'
import type { MediaType, OpenApiDocument, Schema } from '../../openapi/document'
import { type Finding, finding, statusFinding } from '../../openapi/judge/verdict'
import type { EndpointLocation } from '../../openapi/move-operation'
import { findOperation } from '../../openapi/reading/operations'
import { dereference } from '../../openapi/references/resolve-reference'
import { partsOf } from '../../openapi/schemas/parts-of'
import { answerSchema } from '../../request/model/schemas/answer-schema'
import type { ServerSentEvent } from '../../request/model/sse-parser'
import { eventsIn } from './events-in'
import { schemaProblems } from './schema-problems'

export type HttpAnswer = Pick<ProtocolResponse, 'status' | 'headers' | 'body' | 'media' | 'unreadable'>

export interface AnswerCheck {
  findings: Finding[]
  /** What the document calls the answer: its status, "4XX", "default"; undefined where it has no word for it. */
  code?: string
}

/** Whether an answer is one that the document describes. */
export function checkAnswer(
  document: OpenApiDocument,
  place: EndpointLocation,
  { status, headers, body, media, unreadable }: HttpAnswer,
): AnswerCheck {
  const responses = recordOf(findOperation(document, place)?.operation.responses)
  const codes = Object.keys(responses)
  const code = [String(status), `${String(status)[0]}XX`, 'default'].find((each) => codes.includes(each))
  if (code === undefined) {
    // From 3.1 on an operation need not say what it answers.
    const isFree = codes.length === 0 && status < 400
    const problem = `${status} is none of: ${codes.join(', ') || 'no documented answer'}`
    return { findings: [finding(statusFinding, isFree ? [] : [problem])] }
  }
  const response = recordOf(dereference(responses[code], document))
  const sent = new Map(
    Object.entries(headers).map(([name, value]) => [name.toLowerCase(), [value].flat()[0]!]),
  )
  const findings = [
    // Nobody knows what stands behind a reference that leads nowhere.
    finding(statusFinding, [], typeof response.$ref === 'string' ? [response.$ref] : [], true),
  ]
  const documented = dereference(response.headers, document)
  if (isRecord(documented)) findings.push(checkHeaders(documented, sent, document))

  if (unreadable) return { findings: [...findings, finding('body can be read', [unreadable])], code }
  const contents = Object.entries(recordOf(dereference(response.content, document)))
  if (contents.length === 0 || place.method.toLowerCase() === 'head') return { findings, code }
  const isEmpty = body === '' && !media
  const type = mediaTypeOf(sent.get('content-type') ?? '')
  const kinds = [type, `${type.split('/')[0]}/*`, '*/*']
  const content = kinds.map((kind) => contents.find(([name]) => mediaTypeOf(name) === kind)).find(Boolean)
  const kind = 'body is of a documented kind'
  if (isEmpty || !content) {
    const found = isEmpty ? 'An empty body' : type || 'A body without a media type'
    const documented = contents.map(([name]) => name).join(', ')
    return { findings: [...findings, finding(kind, [`${found} is none of: ${documented}`])], code }
  }
  const { schema, itemSchema } = recordOf(dereference(content[1], document)) as MediaType
  const events = eventsIn({ headers, body })
  const checked = events
    ? checkEvents(events, body, itemSchema ?? schema, document)
    : checkBody(type, body, schema, document)
  return { findings: [...findings, finding(kind), ...checked], code }
}

function checkBody(type: string, body: string, schema: unknown, document: OpenApiDocument): Finding[] {
  const name = 'body fits its schema'
  const isJson = /[/+]json$/.test(type)
  const value = tryJson(body)
  if (isJson && value === undefined) return [finding(name, ['It is no JSON.'])]
  if (schema === undefined) return []
  const { schema: whole, missing } = answerSchema(schema, document)
  const hasParts = type.startsWith('text/') && (isRecord(value) || Array.isArray(value))
  if (isJson || (hasParts && isOfParts(schema, document))) return [fits(name, whole, [value], missing)]
  // Nobody here reads tables or XML, and whatever is said of members holds for a text.
  if (isOfParts(schema, document)) return [finding(name, [], [type])]
  // A text may end its last line, and is a number, too, where its schema says so.
  const found = fits(name, whole, [body, body.replace(/\r?\n$/, ''), value], missing)
  return [found.passed || type.startsWith('text/') ? found : finding(name, [], [type])]
}

/** The schema may be that of all fields of an event, of its data, or of the whole text. */
function checkEvents(
  events: readonly ServerSentEvent[],
  body: string,
  schema: unknown,
  document: OpenApiDocument,
): Finding[] {
  const name = 'body fits its schema'
  if (schema === undefined) return []
  const { schema: whole, missing } = answerSchema(schema, document)
  const names = partsOf(schema, document).flatMap(({ properties }) => Object.keys(recordOf(properties)))
  const hasFields = names.includes('data') || names.includes('event')
  const isText = !isOfParts(schema, document)
  if (isText && schemaProblems(whole, body).problems.length === 0) return [finding(name, [], missing, true)]
  const found = events.flatMap(({ event, id, data }) => {
    if (hasFields) return fits(name, whole, [{ event, ...(id && { id }), data }], missing)
    const value = tryJson(data)
    // Some end with a word of their own.
    return isText || value !== undefined ? fits(name, whole, isText ? [value, data] : [value], missing) : []
  })
  const [first = finding(name, [], missing, true)] = found
  return [found.find(({ passed }) => !passed) ?? first]
}

/** Whether the schema wants what has members or items. */
function isOfParts(schema: unknown, document: OpenApiDocument): boolean {
  const parts = partsOf(schema, document)
  const alternatives = parts.flatMap(({ anyOf, oneOf }) => [...listOf(anyOf), ...listOf(oneOf)])
  return (
    parts.some(namesParts) ||
    (alternatives.length > 0 && alternatives.every((each) => partsOf(each, document).some(namesParts)))
  )
}

const namesParts = ({ type, properties, required, items }: JsonObject): boolean =>
  type === 'object' || type === 'array' || [properties, required, items].some((each) => each !== undefined)

function checkHeaders(
  documented: object,
  sent: ReadonlyMap<string, string>,
  document: OpenApiDocument,
): Finding {
  const name = 'headers are as documented'
  const found = Object.entries(documented).flatMap(([key, header]) => {
    // What stands here of the body's kind has no meaning: its own place tells it.
    if (key.toLowerCase() === 'content-type') return []
    return checkHeader(key, dereference(header, document), sent.get(key.toLowerCase()), document)
  })
  return finding(
    name,
    found.flatMap(({ problems = [] }) => problems),
    found.flatMap(({ unchecked = [] }) => unchecked),
    found.some(({ isFlawed }) => isFlawed),
  )
}

function checkHeader(
  name: string,
  header: unknown,
  text: string | undefined,
  document: OpenApiDocument,
): Finding | [] {
  const { required, schema } = recordOf(header)
  if (text === undefined) return required === true ? finding(name, [`There is no header ${name}`]) : []
  if (schema === undefined) return []
  if (recordOf(dereference(schema, document)).type === 'object') return finding(name, [], [name])
  // A header is a text, whatever its schema calls it: one way to read it has to fit.
  const items = text.split(',').map((item) => item.trim())
  const { schema: whole, missing } = answerSchema(schema, document)
  const { problems, unchecked } = fits(name, whole, [text, tryJson(text), items, items.map(tryJson)], missing)
  const told = problems?.map((problem) => `${name}: ${problem}`)
  return finding(name, told, unchecked, true)
}

/** Whether one of the ways to read a value fits the schema. */
function fits(name: string, schema: Schema, readings: unknown[], missing: string[]): Finding {
  const found = readings.filter((value) => value !== undefined).map((value) => schemaProblems(schema, value))
  const best = found.find(({ problems }) => problems.length === 0) ?? found[0]!
  return finding(name, best.problems, [...missing, ...best.unchecked], true)
}
