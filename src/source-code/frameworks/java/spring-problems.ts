/*
 * Turns the Spring calls that make error answers into built responses with a status, a
 * `ProblemDetail` value and the media type for problems. The methods differ in where the status
 * stands, so each group is registered with its position.
 */
import { named } from '../../code'
import type { Call, Knowledge, Native } from '../../program/natives'
import { isNothing, type Value } from '../../program/values'
import { each } from '../../types/basics'
import { statusOf } from '../status'
import { built, holding, withStatus } from './built-responses'

// What Spring tells of an error: `ProblemDetail.forStatusAndDetail(HttpStatus.CONFLICT, "Taken")`.

const problem = ({ tracer, module }: Call, status: Value | undefined): Value =>
  built({
    ...withStatus(statusOf(status)),
    value: tracer.instance({ type: named('ProblemDetail'), module }),
    mediaType: 'application/problem+json',
  })

const withStatusAt =
  (at: number): Native =>
  (call) =>
    problem(call, call.args[at])

export const springProblems: Knowledge['calls'] = {
  ...each('ProblemDetail.forStatus ProblemDetail.forStatusAndDetail', withStatusAt(0)),
  ...each('ErrorResponse.create ErrorResponse.builder any.createProblemDetail', withStatusAt(1)),
  // What `ResponseEntityExceptionHandler` answers with; without a body, the error says what went wrong.
  'any.handleExceptionInternal': (call) => {
    // The arguments are the exception, the body, the headers and the status; the headers are
    // skipped.
    const [, body, , status] = call.args
    return !body || isNothing(body)
      ? problem(call, status)
      : built({ ...withStatus(statusOf(status)), ...holding(body) })
  },
}
