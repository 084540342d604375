import type { ErrorObject } from 'ajv'
import { clipped } from '../base/clipped'
import { errorText } from '../base/error-text'
import type { Schema } from '../openapi/document'
import { createSchemaValidatorCache } from '../request/model/schemas/schema-validator'
import { inTime } from './in-time'

const mostProblems = 5
const longestProblem = 300
const longestCheckMs = 10_000

const validators = createSchemaValidatorCache()

/** What keeps a value from fitting a schema, in words; also why it could not be read or checked. */
export function schemaProblems(schema: Schema, read: () => unknown): string[] {
  try {
    const value = read()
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
