import type { ErrorObject } from 'ajv'
import { clipped } from '../base/clipped'
import { errorText } from '../base/error-text'
import { mediaTypeOf } from '../base/media-type'
import { isRecord, recordOf } from '../base/record'
import type { ProtocolResponse } from '../bridge/services/protocol'
import type { MediaType, OpenApiDocument, Schema } from '../openapi/document'
import type { EndpointLocation } from '../openapi/move-operation'
import { findOperation } from '../openapi/operations-of'
import { dereference } from '../openapi/references/resolve-reference'
import { currentPart } from '../openapi/upgrade/current-part'
import { answerSchema } from '../request/model/schemas/answer-schema'
import { createSchemaValidatorCache } from '../request/model/schemas/schema-validator'
import { inTime } from './in-time'

export interface Assertion {
  name: string
  passed: boolean
  problems?: string[]
  /** References whose targets nobody here knows: what they describe was not checked. */
  unchecked?: string[]
}

const mostProblems = 5
const longestProblem = 300
const longestCheckMs = 10_000

const validators = createSchemaValidatorCache()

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
  const code = [String(status), `${String(status)[0]}XX`, 'default'].find((each) => codes.includes(each))
  if (code === undefined) {
    // From 3.1 on an operation need not say what it answers.
    const isFree = codes.length === 0 && status < 400
    const problem = `${status} is none of: ${codes.join(', ') || 'no documented answer'}`
    return [assertion('status is documented', isFree ? [] : [problem])]
  }
  const response = recordOf(dereference(responses[code], part))
  const sent = new Map(
    Object.entries(headers).map(([name, value]) => [name.toLowerCase(), [value].flat()[0]!]),
  )
  const missing = Object.entries(recordOf(response.headers))
    .filter(
      ([name, header]) =>
        recordOf(dereference(header, part)).required === true && !sent.has(name.toLowerCase()),
    )
    .map(([name]) => `${name} is missing`)
  const assertions = [assertion('status is documented', [])]
  if (isRecord(response.headers)) assertions.push(assertion('headers are as documented', missing))

  const contents = Object.entries(recordOf(response.content))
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
  if (schema === undefined || !/[/+]json$/.test(type)) return assertions
  const { schema: whole, missing: unchecked } = answerSchema(schema, part)
  return [
    ...assertions,
    {
      ...assertion('body fits its schema', schemaProblems(whole, body)),
      ...(unchecked.length > 0 && { unchecked }),
    },
  ]
}

function schemaProblems(schema: Schema, body: string): string[] {
  try {
    const value: unknown = JSON.parse(body)
    const errors = inTime(() => {
      const check = validators.compile(schema)
      return check(value) ? [] : check.errors!
    }, longestCheckMs)
    // What only says that one of these is the reason.
    const reasons = errors.filter(({ keyword }) => !['if', 'false schema'].includes(keyword))
    const told = reasons.slice(0, mostProblems).map(problemText)
    return reasons.length > mostProblems ? [...told, `${reasons.length - mostProblems} more`] : told
  } catch (error) {
    return [clipped(errorText(error), longestProblem)]
  }
}

function problemText({ instancePath, message, params }: ErrorObject): string {
  const detail = params.additionalProperty ?? params.allowedValues?.join(', ')
  return clipped(
    `${instancePath || '/'} ${message}${detail === undefined ? '' : `: ${detail}`}`,
    longestProblem,
  )
}
