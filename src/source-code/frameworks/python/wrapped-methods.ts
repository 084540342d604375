import type { Tracing } from '../../program/natives'
import { type Located, oneOf, unknown, type Value } from '../../program/values'

/** A method with the program's own decorators around it, which may read the request and write the answer anew. */
export function withDecorators(tracer: Tracing, method: Located<'function'>): Located<'function'> {
  const { code, scope } = method
  const whole = code.marks.reduceRight<Value>((inner, { value, name }) => {
    const one = oneOf(value && !/(?:^|\.)wraps$/.test(name) ? tracer.evaluate(value, scope) : unknown)
    const made = one.is === 'function' ? oneOf(tracer.call(one, [inner], scope.module)) : inner
    return made.is === 'function' ? made : inner
  }, method)
  if (whole.is !== 'function' || whole === method) return method
  return whole.code === code ? whole : { wraps: method, ...whole }
}
