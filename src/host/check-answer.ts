/*
 * Compares a received answer with what an OpenAPI document says about the operation, and reports
 * the result as a list of named assertions. `checkAnswer` goes from the status to the headers, the
 * kind of body and at last its schema, and stops early where a later step would have nothing to go
 * by. Headers and JSON bodies are both judged by `schemaProblems`, against schemas that
 * `answerSchema` prepares.
 */
import { mediaTypeOf } from '../base/media-type'
import { isRecord, recordOf } from '../base/record'
import { tryJson } from '../base/try-json'
import type { ProtocolResponse } from '../bridge/services/protocol'
import type { MediaType, OpenApiDocument } from '../openapi/document'
import type { EndpointLocation } from '../openapi/move-operation'
import { findOperation } from '../openapi/operations-of'
import { dereference } from '../openapi/references/resolve-reference'
import { currentPart } from '../openapi/upgrade/current-part'
import { answerSchema } from '../request/model/schemas/answer-schema'
import { schemaProblems } from './schema-problems'

/**
 * `passed` may be true while `unchecked` is filled: no problem was found, but not everything was
 * looked at.
 */
export interface Assertion {
  name: string
  passed: boolean
  problems?: string[]
  /** References whose targets nobody here knows, or a kind of body that nobody here reads: they were not checked. */
  unchecked?: string[]
}

const assertion = (name: string, problems: string[]): Assertion => ({
  name,
  passed: problems.length === 0,
  ...(problems.length > 0 && { problems }),
})

/** Whether an answer is one that the document describes. */
export function checkAnswer(
  document: OpenApiDocument,
  place: EndpointLocation,
  { status, headers, body, media }: ProtocolResponse,
): Assertion[] {
  const part = currentPart(document, [place.path])
  const responses = recordOf(findOperation(part, place)?.operation.responses)
  const codes = Object.keys(responses)
  // The exact code wins over its range, and that over the default: 404 looks for `404`, then
  // `4XX`, then `default`.
  const code = [String(status), `${String(status)[0]}XX`, 'default'].find((each) => codes.includes(each))
  if (code === undefined) {
    // From 3.1 on an operation need not say what it answers.
    const isFree = codes.length === 0 && status < 400
    const problem = `${status} is none of: ${codes.join(', ') || 'no documented answer'}`
    return [assertion('status is documented', isFree ? [] : [problem])]
  }
  const response = recordOf(dereference(responses[code], part))
  // Names are lowercased on both sides, as headers ignore case; of a header with several values
  // the first counts.
  const sent = new Map(
    Object.entries(headers).map(([name, value]) => [name.toLowerCase(), [value].flat()[0]!]),
  )
  const wrong = Object.entries(recordOf(response.headers)).flatMap(([name, header]) => {
    const key = name.toLowerCase()
    // What stands here of the body's kind has no meaning: its own place tells it.
    return key === 'content-type' ? [] : headerProblems(name, dereference(header, part), sent.get(key), part)
  })
  const assertions = [assertion('status is documented', [])]
  if (isRecord(response.headers)) assertions.push(assertion('headers are as documented', wrong))

  const contents = Object.entries(recordOf(response.content))
  // An answer to HEAD carries no body, so a documented one can't be asked for.
  if (contents.length === 0 || place.method.toLowerCase() === 'head') return assertions
  const isEmpty = body === '' && !media
  const type = mediaTypeOf(sent.get('content-type') ?? '')
  const kinds = [type, `${type.split('/')[0]}/*`, '*/*']
  const content = kinds.map((kind) => contents.find(([name]) => mediaTypeOf(name) === kind)).find(Boolean)
  if (isEmpty || !content) {
    const found = isEmpty ? 'An empty body' : type || 'A body without a media type'
    const documented = contents.map(([name]) => name).join(', ')
    return [...assertions, assertion('body is of a documented kind', [`${found} is none of: ${documented}`])]
  }
  assertions.push(assertion('body is of a documented kind', []))
  const { schema } = recordOf(dereference(content[1], part)) as MediaType
  // Matches `application/json` and `application/problem+json`, but not `text/csv`.
  const isRead = /[/+]json$/.test(type)
  if (schema === undefined || (!isRead && allowsAnyText(dereference(schema, part)))) return assertions
  const { schema: whole, missing } = answerSchema(schema, part)
  // A body that isn't JSON passes without problems, and its media type is listed here to say that
  // nobody looked inside.
  const unchecked = isRead ? missing : [type]
  return [
    ...assertions,
    {
      ...assertion('body fits its schema', isRead ? schemaProblems(whole, () => JSON.parse(body)) : []),
      ...(unchecked.length > 0 && { unchecked }),
    },
  ]
}

/** A header is a text, whatever its schema calls it: one way to read it has to fit. */
function headerProblems(
  name: string,
  header: unknown,
  text: string | undefined,
  document: OpenApiDocument,
): string[] {
  const { required, schema } = recordOf(header)
  if (text === undefined) return required === true ? [`${name} is missing`] : []
  if (schema === undefined || recordOf(dereference(schema, document)).type === 'object') return []
  const items = text.split(',').map((item) => item.trim())
  // For `1,2` these include the text itself, the list of texts `1` and `2`, and the list of
  // numbers 1 and 2, so a schema for an array of integers can fit.
  const readings = [text, tryJson(text), items, items.map(tryJson)].filter((value) => value !== undefined)
  const whole = answerSchema(schema, document).schema
  const found = readings.map((value) => schemaProblems(whole, () => value))
  // If no reading fits, the problems told are those of the plain text, which always comes first.
  return found.some(({ length }) => length === 0) ? [] : found[0]!.map((problem) => `${name}: ${problem}`)
}

const allowsAnyText = (schema: unknown): boolean =>
  recordOf(schema).type === 'string' || Object.keys(recordOf(schema)).length === 0
