/*
 * Finds the one body that a program sends for its failures, so that error replies without content
 * can be given it. noteTeller collects middleware and exception handlers whose source seems to
 * write an answer; answerOfErrors later picks the one near a route, runs it once and remembers the
 * result for that tracer.
 */
import { canonicalJson } from '../../../base/canonical-json'
import { Contract, type Reply } from '../../program/contract'
import type { Call } from '../../program/natives'
import { once } from '../../program/once'
import { type Located, outside } from '../../program/values'
import { schemasOf } from '../../types/schemas'
import { classOf, methodOf } from '../marks'
import type { Reading } from '../routes'
import { OfProgram } from './aspnet-programs'
import { catching } from './aspnet-responses'

// `try { await next(context); } catch (Exception error) { … WriteAsync(…) }`: what a program sends for all that fails.

const tellers = new OfProgram((): Located<'function'>[] => [])

/**
 * Matches on text alone: a catch or a TryHandleAsync with `WriteAsync(` or `WriteAsJsonAsync(`
 * somewhere after it.
 */
const tells = /\bcatch\b[\s\S]*\bWrite(?:AsJson)?Async\(|\bTryHandleAsync\b[\s\S]*\bWrite(?:AsJson)?Async\(/

/** `app.UseMiddleware<Errors>()`, `services.AddExceptionHandler<Errors>()` */
export function noteTeller({ tracer, types: [typed], args: [given] }: Call): void {
  const type = classOf(tracer, typed ? tracer.instance(typed) : given)
  const runs = type?.code.methods.find(({ name }) => /^(?:Invoke(?:Async)?|TryHandleAsync)$/.test(name))
  if (!type || !runs) return
  const { line, lastLine } = type.code
  if (tells.test(tracer.program.excerpt(type.module.path, line, lastLine)))
    tellers.now(tracer).push(methodOf(runs, type.code, type.module))
}

const known = once((): Map<Located<'function'>, Partial<Reply>> => new Map())
const mostSteps = 4000

/** What one writes, if that is always the same. */
function writtenBy({ tracer }: Reading, teller: Located<'function'>): Partial<Reply> {
  // Kept aside because the run replaces the contract and may change what is thrown; both are put
  // back afterwards.
  const { contract, thrown } = tracer
  const own = new Contract('GET')
  own.isAnswering = true
  const written = catching(own)
  tracer.contract = own
  tracer.limited(mostSteps, () =>
    tracer.call(teller, [outside('HttpContext'), outside('Exception')], teller.scope.module),
  )
  tracer.contract = contract
  tracer.thrown = thrown
  const schemas = schemasOf(tracer)
  // Compares schemas, not values: two writes of the same shape count as one. No write at all, or
  // two shapes, gives an empty answer.
  const kinds = new Set(written.map(({ value }) => canonicalJson(schemas.ofValue(value))))
  return kinds.size === 1 ? written[0]! : {}
}

/** What an error is answered with. */
export function answerOfErrors(reading: Reading): Partial<Reply> {
  const { tracer, route } = reading
  // With two tellers near the route it is open which one answers, so neither is used.
  const [teller, ...others] = tellers.near(tracer, route.module).flat()
  if (!teller || others.length > 0) return {}
  const all = known(tracer)
  const found = all.get(teller) ?? writtenBy(reading, teller)
  all.set(teller, found)
  return found
}
