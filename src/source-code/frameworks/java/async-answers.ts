import type { Knowledge } from '../../program/natives'
import { Noted } from '../../program/once'
import { oneOf, outside, unknown, type Value } from '../../program/values'

// JAX-RS: `void find(@Suspended AsyncResponse response)` answers later, with `response.resume(car)`.

export const asyncResponse = outside('jaxrs.AsyncResponse')

/** What the handler that is being read answers with. */
export const resumed = new Noted<Value[]>()

export const asyncAnswers: Knowledge['calls'] = {
  'jaxrs.AsyncResponse.resume': ({ tracer, args: [given = unknown] }) => {
    const one = oneOf(given)
    const type = one.is === 'instance' ? one.typed.type : undefined
    const isError = type?.is === 'named' && /(?:Exception|Throwable)$/.test(type.name)
    if (isError) tracer.thrown.push(given)
    else resumed.in(tracer)?.push(given)
    return { is: 'constant', value: true }
  },
}
