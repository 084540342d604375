/*
 * Compares an answer with what its operation documents, and tells the outcome as named assertions.
 * checkAnswer looks for the status first and then, for JSON that has a schema, hands the body to
 * schemaProblems. That function returns its problems as texts instead of throwing, so a body that
 * cannot be parsed becomes a failed assertion.
 */
import { errorText } from '../../base/error-text'
import { isRecord } from '../../base/record'
import type { ProtocolResponse } from '../../bridge/services/protocol'
import type { OpenApiDocument, Operation } from '../../openapi/document'
import { inlineSchema } from '../../request/model/schemas/inline-schema'
import { responseSchemaFor } from '../../request/model/schemas/operation-schemas'
import { createSchemaValidator } from '../../request/model/schemas/schema-validator'

export interface Assertion {
  name: string
  passed: boolean
  problems?: string[]
}

const mostProblems = 5

/** Whether an answer is one that the document describes. */
export function checkAnswer(
  operation: Operation,
  { status, headers, body }: ProtocolResponse,
  document: OpenApiDocument,
): Assertion[] {
  const responses = isRecord(operation.responses) ? operation.responses : {}
  // A 404 is documented by "404", by "4XX" or by "default".
  const isDocumented = [String(status), `${String(status)[0]}XX`, 'default'].some((code) =>
    Object.hasOwn(responses, code),
  )
  const statusCheck: Assertion = {
    name: 'status is documented',
    passed: isDocumented,
    ...(!isDocumented && { problems: [`${status} is none of: ${Object.keys(responses).join(', ')}`] }),
  }
  // Header names are compared in lower case, and of several values the first counts.
  const type = Object.entries(headers).find(([name]) => name.toLowerCase() === 'content-type')?.[1]
  const mediaType = [type].flat()[0] ?? ''
  const schema = inlineSchema(responseSchemaFor(operation, status, mediaType, document), document)
  // Without a schema or a JSON type there is no assertion about the body at all, rather than one
  // that passed.
  if (schema === undefined || !/json/i.test(mediaType)) return [statusCheck]
  const problems = schemaProblems(schema, body)
  return [
    statusCheck,
    { name: 'body fits its schema', passed: problems.length === 0, ...(problems.length > 0 && { problems }) },
  ]
}

function schemaProblems(schema: object | boolean, body: string): string[] {
  try {
    const check = createSchemaValidator().compile(schema)
    if (check(JSON.parse(body))) return []
    const errors = check.errors ?? []
    const told = errors
      .slice(0, mostProblems)
      .map(({ instancePath, message }) => `${instancePath || '/'} ${message}`)
    // Seven errors give five texts and "2 more".
    return errors.length > mostProblems ? [...told, `${errors.length - mostProblems} more`] : told
  } catch (error) {
    // Reached by a body that is not JSON and by a schema that does not compile.
    return [errorText(error)]
  }
}
