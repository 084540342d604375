import type { Tracing } from '../../program/natives'
import { allOf, eitherOf, outside, shaped, type Value } from '../../program/values'
import { problems } from '../../types/csharp'
import { sets } from './aspnet-asked'
import { invalidFields, type Result, resultIn } from './aspnet-results'

// `[ApiController]` tells more of errors than the code below it: a problem, where that only gives a status.

const tellsStatusOnly = sets(/\bSuppressMapClientErrors\s*=\s*true/)
const letsInvalidPass = sets(/\bSuppressModelStateInvalidFilter\s*=\s*true/)

const problem = shaped(problems.ProblemDetails!)
const refusal = shaped(problems.ValidationProblemDetails!)
const mediaType = 'application/problem+json'

function whole(tracer: Tracing, made: Result): Result {
  const { status, value, isOfScheme } = made
  if (!value && status >= '400' && !isOfScheme && !tellsStatusOnly(tracer))
    return { status, value: problem, mediaType }
  // Nothing invalid gets as far as `if (!ModelState.IsValid) return BadRequest(ModelState)`.
  return value === invalidFields && !letsInvalidPass(tracer) ? { status, value: refusal, mediaType } : made
}

/** What such a controller makes of what a handler gives back. */
export const withProblems = (tracer: Tracing, value: Value): Value =>
  eitherOf(
    allOf(value).map((one) => {
      const made = resultIn(one)
      return made ? outside('result', { data: whole(tracer, made) }) : one
    }),
  )

/** Whether the framework itself has refused a request. */
export const isRefusal = ({ value }: Result): boolean => value === refusal
