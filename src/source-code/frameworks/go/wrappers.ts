import type { Call, Knowledge, Native } from '../../program/natives'
import { type Located, oneOf, outside, type Value } from '../../program/values'
import type { PathStyle } from '../path-styles'
import { type Router, Routers, routerValue } from '../routes'

// A package that isn't here may put something of its own around a framework: `server := web.New()`. Its methods do what
// those of the framework do, and functions of it stand around the handlers.

const methods = 'GET POST PUT PATCH DELETE HEAD OPTIONS Any'.split(' ')

/** The router behind `server`, and behind what that gives: `server.Echo()`. */
function routerOf({ tracer, self }: Call, style: PathStyle): Router {
  let one = oneOf(self)
  while (one.is === 'outside' && one.data === undefined && one.self?.is === 'outside') one = one.self
  const router = Routers.of(tracer).behind(one, style)
  // A `Group` or `Route` of any package is part of another router.
  router.isOutermost ||= one.is === 'outside' && !/Group|Route/.test(one.path)
  return router
}

/** `web.Handle(list, web.WithPages())` */
export function wrappedIn(value: Value | undefined): Located<'function'> | undefined {
  const one = oneOf(value)
  if (one.is === 'function') return one
  return one.is === 'outside' ? one.args?.map(wrappedIn).find(Boolean) : undefined
}

/** What such a thing does that stands around an app of this framework. */
export function around(app: string, style: PathStyle): Knowledge['calls'] {
  const passed =
    (name: string): Native =>
    (call) => {
      const self = routerValue(app, routerOf(call, style))
      return call.tracer.invoke(outside(`${app}.${name}`, { self }), { ...call, self })
    }
  const adding = (name: string): Native => {
    const add = passed(name)
    // Clients have methods of these names, too.
    return (call) => (call.args.slice(1).some(wrappedIn) ? add(call) : undefined)
  }
  return {
    'around.Group': passed('Group'),
    ...Object.fromEntries(methods.map((name) => [`around.${name}`, adding(name)])),
  }
}
