import type { Tracing } from '../../program/natives'
import { allOf, type Located, oneOf, outside, Scope, unknown, type Value } from '../../program/values'

const answer = 'answer of the handler'

/** A handler with the program's own decorators around it; undefined without any. */
export function withDecorators(
  tracer: Tracing,
  handler: Located<'function'>,
): Located<'function'> | undefined {
  const { code, scope } = handler
  const whole = code.marks.reduceRight<Value>((inner, { value, name }) => {
    const one = oneOf(value && !/(?:^|\.)wraps$/.test(name) ? tracer.evaluate(value, scope) : unknown)
    const made = one.is === 'function' ? oneOf(tracer.call(one, [inner], scope.module)) : inner
    return made.is === 'function' ? made : inner
  }, handler)
  if (whole.is !== 'function' || whole === handler) return undefined
  return whole.code === code ? whole : { wraps: handler, ...whole }
}

/** The same handler without its code: whether its answer goes out as it is shows what stands around it. */
export function hollow(handler: Located<'function'>): Located<'function'> {
  const scope = new Scope(handler.scope.module, handler.scope)
  scope.names.set(answer, outside(answer))
  const body = [{ is: 'return' as const, value: { is: 'name' as const, name: answer } }]
  return { ...handler, scope, code: { ...handler.code, body } }
}

/** What decorators answer themselves, if they hand on the answer of the handler as it is. */
export function answeredAround(value: Value): Value[] | undefined {
  const all = allOf(value)
  const others = all.filter((one) => !(one.is === 'outside' && one.path === answer))
  // `if isinstance(found, Problem): return found.response`
  if (others.some((one) => one.is === 'outside' && one.path.startsWith(`${answer}.`))) return undefined
  return others.length < all.length ? others : undefined
}
