import type { FunctionCode } from '../code'
import type { Reading } from '../frameworks/routes'
import { statusOfError } from '../frameworks/status'
import type { Tracing } from '../program/natives'
import { Input, type Located, type Scope, type Value } from '../program/values'

// A guard refuses an anonymous request, one without credentials; other middleware only checks whether it has any.

/** What this function does with an anonymous request, if that is certain. */
export function anonymousAt(
  { tracer, route }: Reading,
  to: Located<'function'>,
  args: Value[],
  steps: number,
  /** Later handlers answer what it lets pass. */
  isMiddleware = false,
): 'passed' | 'answered' | 'refused' | undefined {
  const { contract, thrown } = tracer
  const own = contract.anonymous()
  tracer.contract = own
  tracer.thrown = []
  try {
    const [value, isCut] = tracer.limited(steps, () => [tracer.call(to, args, route.module), tracer.isSpent])
    own.endStatus()
    const statuses = [...own.replies.map(({ status }) => status), ...tracer.thrown.map(statusOfError)]
    const refusals = statuses.filter(isRefusal).length
    if (isCut) return undefined
    // `async (request) => …` lets a request pass by returning without a response.
    const isSilent = own.passesInSilence && to.code.parameters.length < 3 && statuses.length === 0
    if (own.isMissed && isSilent && !own.isShown && own.security.size === 0) return 'passed'
    // A request without a token may be called a bad one, too.
    if (own.isPassed) return refusals === 0 && !statuses.includes('400') ? 'passed' : undefined
    if (!own.isMissed) return undefined
    if (isMiddleware && refusals > 0 && !own.mayPass && !own.isHandedOn) return 'refused'
    // Refusals before the code looked for credentials have other reasons.
    const later = own.replies.slice(own.missedAt).map(({ status }) => status)
    if (later.some((one) => one.startsWith('2')) && !later.some(isRefusal)) return 'answered'
    const isAnswer = /^(?:object|list|text|input|shaped)$/.test(value.is)
    const isRefused = refusals > 0 && refusals === statuses.length
    return isRefused && !isAnswer && !own.isHandedOn ? 'refused' : undefined
  } finally {
    tracer.contract = contract
    tracer.thrown = thrown
  }
}

const isRefusal = (status: string | undefined) => /^40[13]$/.test(status ?? '')

/** Caches what was found of a guard, for all routes behind it. */
export function onceFor<Found>(
  { found }: Tracing,
  question: string,
  { code, scope }: Located<'function'>,
  find: () => Found,
): Found {
  const known = (found.get(question) as Map<FunctionCode, Map<Scope, Found>> | undefined) ?? new Map()
  found.set(question, known)
  const own: Map<Scope, Found> = known.get(code) ?? new Map()
  known.set(code, own)
  if (!own.has(scope)) own.set(scope, find())
  return own.get(scope)!
}

/** A middleware hands the request on. */
export function notePassed({ contract, isCertain }: Tracing): undefined {
  const { header, cookie, query, body, isShown, isPassed } = contract
  const hasLooked = isShown || [header, cookie, query, body].some(({ members }) => members.size > 0)
  // Credentials that are read after this, as for a log, refuse nothing.
  if (isCertain && !isPassed && !hasLooked) contract.missedAt = contract.replies.length
  contract.mayPass = true
  contract.isPassed ||= isCertain
}

/** `req.user`, `req.isAuthenticated()`: nothing, in an anonymous request. */
export function personAsked({ contract }: Tracing): Value | undefined {
  if (!contract.isAnonymous) return undefined
  const person = new Input()
  person.isAbsent = true
  return { is: 'input', input: person }
}
