import type { FunctionCode, TypeCode } from '../../code'
import type { Tracing } from '../../program/natives'
import { once } from '../../program/once'
import { type Located, type Module, oneOf, outside, unknown } from '../../program/values'
import { type MiddlewareWords, type Outcome, outcomeAt } from '../../sign-in/outcome-at'
import { isTestFile } from '../../test-files'
import { methodOf, selfOf } from '../marks'
import type { Reading } from '../routes'
import { asked, request } from './anonymous'
import { refuses, withOwnNames } from './filters'
import { marksSought } from './marks'
import { goTogether } from './modules'

// What filters and interceptors do with an anonymous request.

const words: MiddlewareWords = {
  handsOn: /"name":"(?:doFilter|preHandle)"|"is":"return","value":\{"is":"constant","value":true\}/,
  refuses: /"value":40[13]\b|"name":"(?:SC_)?(?:UNAUTHORIZED|FORBIDDEN)"|"value":false/,
  address: /"name":"(?:getRequestUR[IL]|getServletPath|getPathInfo)"/,
  otherwise:
    /"name":"(?:SC_)?(?:BAD_REQUEST|NOT_FOUND|METHOD_NOT_ALLOWED|TOO_MANY_REQUESTS|SERVICE_UNAVAILABLE)"|"value":(?:40[045]|413|429|50\d)\b/,
  ofHandler: /"name":"(?:\w*[mM]ethod|handler\w*|\w*[aA]nnotation)"/,
  args: [outside(request), outside('java.response'), unknown],
}

/** Of those that only forbid something, its name says that they mean users: `AuthFilter`. */
const speaksOfUsers = /(?:auth(?!or(?!i[sz]))|log_?in|permission|token|sign)\w*\.java$/i

export function filterOutcomeAt(reading: Reading, filter: Located<'function'>): Outcome {
  const { tracer } = reading
  const { path } = filter.scope.module
  const source = tracer.program.excerpt(path, 1, Number.POSITIVE_INFINITY)
  const isForUsers = speaksOfUsers.test(path) && /FORBIDDEN|\b403\b/.test(source)
  if (!isForUsers && !refuses.test(source)) return 'passed'
  const known = outcomes(tracer)
  const before = known.get(filter.code)
  if (before) return before
  const own = outcomeAt(reading, filter, words)
  const outcome = own === 'passed' ? own : (sparedAt(reading, filter) ?? own)
  // One that neither looks at addresses nor at handlers does the same with all requests.
  if (!looksAtRequest.test(source)) known.set(filter.code, outcome)
  return outcome
}
const outcomes = once((): Map<FunctionCode, Outcome> => new Map())
const looksAtRequest = /Annotation|\bget(?:RequestUR[IL]|ServletPath|PathInfo|Method)\(|shouldNotFilter/

const saysYes = /"is":"return","value":\{"is":"constant","value":true\}/

/** `shouldNotFilter(request)` says of some addresses that a filter is not asked there. */
function sparedAt(reading: Reading, { self, scope }: Located<'function'>): Outcome | undefined {
  const { tracer } = reading
  const spares = self && oneOf(tracer.member(self, 'shouldNotFilter', scope.module))
  if (spares?.is !== 'function') return undefined
  const does = outcomeAt(reading, spares, { ...words, handsOn: saysYes, refuses: /"value":false/ })
  // One that says `true` lets the request pass.
  return does === 'passed' ? 'passed' : does === 'refused' ? undefined : 'unknown'
}

/** Filters stand before all addresses, unless they are registered for some. */
const bases = ['Filter', 'HttpFilter', 'GenericFilterBean', 'OncePerRequestFilter']
const placed = once((): Set<TypeCode> => new Set())
export const notePlaced = (tracer: Tracing, code: TypeCode): void => void placed(tracer).add(code)
export const isPlaced = (tracer: Tracing, code: TypeCode): boolean => placed(tracer).has(code)

const filtersOf = once((tracer: Tracing): Located<'function'>[] => {
  const names = withOwnNames(tracer, bases)
  const modules = new Set(names.flatMap((name) => tracer.program.building('java', name)))
  return [...modules].flatMap((module) => (isTestFile(module.path) ? [] : filtersIn(module, names)))
})

function filtersIn(module: Module, names: readonly string[]): Located<'function'>[] {
  return [...module.types.values()].flatMap(({ code }) => {
    const isFilter = code.bases.some((base) => base.is === 'named' && names.includes(base.name))
    const method = isFilter && code.methods.find(({ name }) => /^doFilter(?:Internal)?$/.test(name))
    return method ? [{ ...methodOf(method, code, module), self: selfOf(code, module) }] : []
  })
}

/** Whether one surely refuses anonymous requests somewhere: others only look who sends them. */
const isGate = (reading: Reading, filter: Located<'function'>): boolean => {
  const known = gates(reading.tracer)
  const before = known.get(filter.code)
  if (before !== undefined) return before
  const { path } = filter.scope.module
  // `if (!method.isAnnotationPresent(Secured.class)) chain.doFilter(…)` refuses where there is one.
  const isForMarked =
    marksSought(reading.tracer.program.excerpt(path, 1, Number.POSITIVE_INFINITY)).length > 0
  const marks = asked.in(reading.tracer)
  asked.set(reading.tracer, { method: [], type: [] })
  const isRefused =
    isForMarked || filterOutcomeAt({ ...reading, path: '/none/of/these' }, filter) === 'refused'
  asked.set(reading.tracer, marks)
  known.set(filter.code, isRefused)
  return isRefused
}
const gates = once((): Map<FunctionCode, boolean> => new Map())

/** Whether one refuses this anonymous request; nothing of those that let all pass, undefined where that can't be told. */
export function refusedBy(reading: Reading, filter: Located<'function'>): (boolean | undefined)[] {
  const outcome = filterOutcomeAt(reading, filter)
  if (outcome === 'unknown') return [undefined]
  return outcome === 'refused' ? [true] : isGate(reading, filter) ? [false] : []
}

/** The same of all filters of a program that stand before its controllers. */
export function filteredAt(reading: Reading): (boolean | undefined)[] {
  const { tracer, route } = reading
  return filtersOf(tracer).flatMap((filter) => {
    const { path } = filter.scope.module
    const isElsewhere = [...placed(tracer)].some((code) => code.methods.includes(filter.code))
    return isElsewhere || !goTogether(tracer.program, path, route.module.path)
      ? []
      : refusedBy(reading, filter)
  })
}
