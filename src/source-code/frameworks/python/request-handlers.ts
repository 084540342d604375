/*
 * Collects what each thing standing before a route does with an anonymous request, from listed
 * guards and middleware through decorators to the handler's own body, and adds it all to the
 * guards of the contract.
 */
import { oneOf } from '../../program/values'
import { foreignGuard } from '../../sign-in/foreign-guards'
import { signInWithCookie } from '../../sign-in/sign-ins'
import type { Reading } from '../routes'
import { answererOf } from './anonymous/guards'
import type { Fact } from './anonymous/requests'
import { decoratorsOf, nameSession } from './guards'
import { followMiddleware, middlewareIn } from './middleware'

const session = signInWithCookie('session')

/** Notes what middleware, and a handler that takes the request itself, do with an anonymous one. */
export function noteGuards(reading: Reading): void {
  const { contract, tracer, guards, route } = reading
  for (const guard of guards) {
    const middleware = middlewareIn(guard)
    if (middleware) followMiddleware(reading, middleware)
    else contract.guards.push(foreignGuard(guard))
  }
  const handler = oneOf(route.handlers.at(-1))
  if (handler.is !== 'function') {
    contract.guards.push({ does: handler.is === 'outside' ? 'answers' : 'unknown' })
    return
  }
  contract.guards.push(...decoratorsOf(tracer, handler))
  // Only the first parameter counts as the request; a handler without parameters gets no facts.
  const facts = handler.code.parameters.slice(0, 1).map(({ name }): [string, Fact] => [name, 'request'])
  contract.guards.push(answererOf(tracer, handler, new Map(facts)))
  // This comes last because it rewrites only guards already in the contract.
  nameSession(contract, session)
}
