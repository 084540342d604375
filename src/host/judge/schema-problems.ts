import type { ErrorObject, ValidateFunction } from 'ajv'
import { clipped } from '../../base/clipped'
import { errorText } from '../../base/error-text'
import type { Schema } from '../../openapi/document'
import { createSchemaValidatorCache } from '../../request/model/schemas/schema-validator'
import { inTime } from '../in-time'

const mostProblems = 5
const longestProblem = 300
/** Scenarios are judged where files are saved, too. */
const longestCheckMs = 3000

const validators = createSchemaValidatorCache()

/** What keeps a value from fitting a schema, in words; or why nobody can tell. */
export function schemaProblems(
  schema: Schema,
  value: unknown,
): { problems: string[]; unchecked?: undefined } | { unchecked: string; problems?: undefined } {
  let check: ValidateFunction | undefined
  try {
    const errors = inTime(() => {
      check = validators.compile(schema)
      return check(value) ? [] : check.errors!
    }, longestCheckMs)
    // What only says that one of these is the reason.
    const reasons = errors.filter(({ keyword }) => !['if', 'false schema'].includes(keyword))
    const told = reasons.slice(0, mostProblems).map(problemText)
    const left = reasons.length - mostProblems
    return { problems: left > 0 ? [...told, `${left} more`] : told }
  } catch (error) {
    const what = check ? 'The check did not end' : 'The schema itself is wrong'
    return { unchecked: clipped(`${what}: ${errorText(error)}`, longestProblem) }
  }
}

function problemText({ instancePath, message, params }: ErrorObject): string {
  const detail = params.additionalProperty ?? params.allowedValues?.join(', ')
  return clipped(
    `${instancePath || '/'} ${message}${detail === undefined ? '' : `: ${detail}`}`,
    longestProblem,
  )
}
