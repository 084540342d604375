import { methodsOf, type Native } from '../../program/natives'
import { type Located, outside, unknown } from '../../program/values'
import { type MiddlewareWords, type Outcome, outcomeAt } from '../../sign-in/outcome-at'
import type { Reading } from '../routes'
import { refuses } from './filters'

// Filters and interceptors that look at the addresses of requests.

const request = 'java.request'

const words: MiddlewareWords = {
  handsOn: /"name":"(?:doFilter|preHandle)"|"is":"return","value":\{"is":"constant","value":true\}/,
  refuses: /"value":40[13]\b|"name":"(?:SC_)?(?:UNAUTHORIZED|FORBIDDEN)"|"value":false/,
  address: /"name":"(?:getRequestUR[IL]|getServletPath|getPathInfo)"/,
  args: [outside(request), outside('java.response'), unknown],
}

export function filterOutcomeAt(reading: Reading, filter: Located<'function'>): Outcome {
  const { path } = filter.scope.module
  const source = reading.tracer.program.excerpt(path, 1, Number.POSITIVE_INFINITY)
  return refuses.test(source) ? outcomeAt(reading, filter, words) : 'passed'
}

const seen: Native = ({ tracer }) => tracer.contract.addressSeen('whole')

export const filterCalls: Record<string, Native> = methodsOf([request], {
  getRequestURI: seen,
  getServletPath: seen,
  getPathInfo: seen,
  getRequestURL: seen,
  getMethod: ({ tracer }) => tracer.contract.methodAsked,
})
