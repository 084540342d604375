import type { Expression, Statement } from '../code'
import type { Reading } from '../frameworks/routes'
import type { Located, Value } from '../program/values'

// Middleware before all controllers that looks at the address: which requests it lets pass, and which it refuses.

export interface MiddlewareWords {
  /** Hands a request on, in the form of our code. */
  handsOn: RegExp
  refuses: RegExp
  /** Asks for the address. */
  address: RegExp
  /** Words of a refusal, if a request may also end for other reasons. */
  refusal?: RegExp
  /** What says that a request is refused for another reason. */
  otherwise?: RegExp
  /** Tests of the user; any other test may concern only some requests. */
  who?: RegExp
  /** Tests that speak of the handler, which may be missing as well. */
  ofHandler?: RegExp
  /** The arguments of the middleware. */
  args: Value[]
}

/** `if (token == null) chain.doFilter(…)` lets anonymous requests pass. */
const looksForNothing =
  /"value":null\}(?!,"not":true)|"name":"(?:is(?:Not)?(?:Null|Blank|Empty)|has(?:Text|Length))"/

/** The limit for following the middleware with one address. */
const steps = 2000

export type Outcome = 'passed' | 'refused' | 'unknown'

/** What becomes of an anonymous request for this address. */
export function outcomeAt(
  { tracer, contract, path, route }: Reading,
  middleware: Located<'function'>,
  { handsOn, refuses, address, refusal, otherwise, who, ofHandler, args }: MiddlewareWords,
): Outcome {
  const { code } = middleware
  // Fills path parameters with a value that no list of exceptions names.
  const asked = path.replace(/\{[^}]*\}/g, '1')
  /** Lines that a test may need, and the names that hold something of the address. */
  const before: Statement[] = []
  const names = new Set<string>()
  let mayRefuse = false
  /** Tests around us that only the running program knows, and how many there were around the last refusal. */
  let doubts = 0
  let refusedWithin = 0

  const run = (last: readonly Statement[]) => {
    const own = contract.anonymous()
    own.seen = { whole: asked, below: asked }
    const { contract: outer, thrown } = tracer
    tracer.contract = own
    try {
      const body = [...before, ...last, leave(false)]
      const call = () => tracer.call({ ...middleware, code: { ...code, body } }, args, route.module)
      const value = tracer.limited(steps, call)
      return value.is === 'constant' ? value : undefined
    } finally {
      tracer.contract = outer
      tracer.thrown = thrown
    }
  }
  const holds = (when: Expression): boolean | undefined => {
    const value = run([{ is: 'ways', ways: [{ when, body: [leave(true)] }] }])
    return value?.isSure ? value.value === true : undefined
  }
  const isOfAddress = (said: string) =>
    address.test(said) || [...names].some((name) => said.includes(`"is":"name","name":"${name}"`))

  const follow = (body: readonly Statement[]): Outcome | undefined => {
    for (const one of body) {
      const said = JSON.stringify(one)
      if (one.is === 'block') {
        const found = follow(one.body)
        if (found && !one.maybe) return found
        // `catch (UnknownAccount error) { response.setStatus(401); return; }`
        mayRefuse ||= found === 'refused'
      } else if (one.is === 'throw') return 'refused'
      else if (one.is === 'return') {
        if (handsOn.test(said)) return 'passed'
        // `return isSignedIn(request)`
        const does = one.value?.is === 'constant' ? undefined : one.value && holds(one.value)
        if (does !== undefined) return does ? 'passed' : 'refused'
        return !one.value || refuses.test(said) ? 'refused' : 'unknown'
      } else if (one.is === 'do' && handsOn.test(said)) return 'passed'
      else if (one.is === 'ways') {
        for (const { when, body } of one.ways) {
          const does = when ? holds(when) : true
          if (does === false) continue
          if (does === undefined) doubts++
          const ends = follow(body)
          if (ends === 'refused') refusedWithin = Math.max(refusedWithin, doubts)
          if (does === undefined) doubts--
          const inner = JSON.stringify(body)
          const isOther = refusal?.test(inner) === false || (otherwise?.test(inner) && !refuses.test(inner))
          const found = ends === 'refused' && isOther ? undefined : ends
          if (found && does) return found
          if (does) break
          const test = JSON.stringify(when)
          const isOfOthers = isOfAddress(test) || who?.test(test) === false
          if (found && (isOfOthers || found === 'unknown')) return 'unknown'
          // `if (keys.exist()) { if (!signed) refuse(); }`: whether there are any is a matter of settings.
          const isOptional = ofHandler && refusedWithin > 1 && !/enable|handler|method/i.test(test)
          if (found === 'refused') return isOptional ? 'unknown' : found
          if (found && looksForNothing.test(test) && !ofHandler?.test(test)) return 'unknown'
        }
      } else if (one.is === 'each' && handsOn.test(said)) return 'unknown'
      else {
        if (isOfAddress(said)) for (const name of namedIn(one)) names.add(name)
        before.push(one)
      }
    }
    return undefined
  }
  // Middleware that doesn't pass a request on has answered it.
  const outcome = follow(code.body) ?? 'refused'
  return outcome === 'passed' && mayRefuse ? 'unknown' : outcome
}

const leave = (value: boolean): Statement => ({ is: 'return', value: { is: 'constant', value } })

function namedIn(one: Statement): string[] {
  if (one.is === 'let') return typeof one.to === 'string' ? [one.to] : []
  if (one.is === 'set') return one.to.is === 'name' ? [one.to.name] : []
  return one.is === 'each' ? one.body.flatMap(namedIn) : []
}
