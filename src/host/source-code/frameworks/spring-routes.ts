/*
 * Reads Spring's functional routes, where a program chains calls instead of marking controllers.
 * `route()` makes a router, the verb methods add routes to it, and `nest` and `add` attach other
 * routers. Handlers are followed later by `read`, with a `ServerRequest` whose methods note the
 * inputs and `ServerResponse` calls that build the replies.
 */
import { type Call, type Knowledge, methodsOf, type Native } from '../program/natives'
import { allOf, oneOf, outside, pathIn, plainTextOf, unknown, type Value } from '../program/values'
import { each } from '../types/basics'
import { type Built, built, builtIn } from './java-controllers'
import { braces } from './path-styles'
import { type Reading, Router, Routers, routerValue } from './routes'
import { followHandlers } from './script-handlers'
import { statusOf } from './status'

// Spring without controllers: `route().GET("/users/{id}", handler::show).nest(path("/admin"), …).build()`.

const style = braces()
const verbs = 'GET POST PUT PATCH DELETE HEAD OPTIONS'.split(' ')
const routes = 'spring.Routes'
const routerOf = ({ tracer, self }: Call) => Routers.of(tracer).behind(self, style)

/** `GET("/users").and(accept(APPLICATION_JSON))` */
interface Predicate {
  method?: string
  path: string
}
/**
 * Undefined for values that are no predicate, so callers can fall back to a plain path or add
 * nothing.
 */
const predicateIn = (value: Value | undefined): Predicate | undefined => {
  const one = oneOf(value)
  return one.is === 'outside' && one.path === 'spring.Predicate' ? (one.data as Predicate) : undefined
}
const predicate =
  (method?: string): Native =>
  ({ args }) =>
    outside('spring.Predicate', {
      data: { path: pathIn(args[0]), ...(method && { method }) } satisfies Predicate,
    })

function read(reading: Reading): void {
  const { contract } = reading
  followHandlers(
    reading,
    () => [outside('ServerRequest')],
    (value) => {
      const response = builtIn(value)
      // Results that are not a built response are passed over and give no reply.
      if (!response) return
      contract.reply({
        status: response.status ?? '200',
        ...(response.value && { value: response.value, mediaType: 'application/json' }),
      })
    },
  )
}

const add = (call: Call, method: string, path: string, handler: Value): void => {
  const { module, line } = call
  // The route goes to the router behind `self` of the call, so callers choose the target through
  // `self`.
  routerOf(call).add({ is: 'route', route: { method, path, module, line, handlers: [handler], read } })
}

const begin: Native = (call) => {
  const router = routerValue(routes, Routers.of(call.tracer).make(style, true))
  const said = predicateIn(call.args[0])
  // Covers `route(GET("/users"), handler)`. The call had no router as its `self`, so the new one
  // is put in. A predicate made by `path(…)` names no method and stands for all of them, as `*`.
  // Plain `route()` has no predicate and starts empty.
  if (said) add({ ...call, self: router }, said.method ?? '*', said.path, call.args[1] ?? unknown)
  return router
}

/** All below a path: given as a function that adds to it, or that makes it. */
const nest: Native = (call) => {
  const { tracer, args, module } = call
  // An empty router for functions that add to their argument. If the function returns a router of
  // its own, that one is used instead.
  const inner = routerValue(routes, Routers.of(tracer).make(style))
  const fill = args.at(-1) ?? unknown
  const made = oneOf(fill.is === 'function' ? tracer.call(fill, [inner], module) : fill)
  // `nest(path("/admin"), b -> b.GET(…))` may return the given builder or nothing, and `inner`
  // holds the routes either way. `nest(path("/admin"), () -> other)` returns a router, whose
  // routes would be lost if `inner` were taken.
  const router = made.is === 'outside' && made.data instanceof Router ? made.data : (inner.data as Router)
  // The first argument may be a predicate or a plain text. Of a predicate the path alone counts.
  routerOf(call).add({ is: 'router', path: predicateIn(args[0])?.path ?? pathIn(args[0]), router })
  return call.self
}

const merge: Native = (call) => {
  for (const one of call.args.flatMap(allOf)) {
    if (one.is === 'outside' && one.data instanceof Router) {
      // Merged routers keep their paths as they are, hence the empty one. Arguments without a
      // router are skipped.
      routerOf(call).add({ is: 'router', path: '', router: one.data })
    }
  }
  return call.self
}

const answer =
  (status: string): Native =>
  () =>
    built({ status })

export const springRoutes: Knowledge['calls'] = {
  ...each('RouterFunctions.route route', begin),
  ...Object.fromEntries(
    verbs.flatMap((name) => [
      [`RequestPredicates.${name}`, predicate(name)],
      [name, predicate(name)],
    ]),
  ),
  ...each('RequestPredicates.path path', predicate()),
  ...each('spring.Predicate.and spring.Predicate.or', ({ self }: Call) => self),
  ...methodsOf([routes], {
    ...Object.fromEntries(
      verbs.map((name): [string, Native] => [
        name,
        (call) => {
          // A predicate may stand between path and handler, as in `GET("/a", accept(…), handler)`,
          // so the last function among the arguments is taken.
          add(call, name, pathIn(call.args[0]), call.args.findLast(({ is }) => is === 'function') ?? unknown)
          return call.self
        },
      ]),
    ),
    andRoute: (call) => {
      const said = predicateIn(call.args[0])
      // Without a readable predicate there is neither path nor method, and no route is added.
      if (said) add(call, said.method ?? '*', said.path, call.args[1] ?? unknown)
      return call.self
    },
    ...each('nest path andNest', nest),
    ...each('add and andOther', merge),
    ...each('build filter before after onError', ({ self }: Call) => self),
  }),
  ...methodsOf(['ServerRequest'], {
    pathVariable: ({ tracer, args }) => ({
      is: 'input',
      input: tracer.contract.path.get(plainTextOf(args[0]) ?? ''),
    }),
    queryParam: ({ tracer, args }) => ({
      is: 'input',
      input: tracer.contract.query.get(plainTextOf(args[0]) ?? ''),
    }),
    ...each('bodyToMono bodyToFlux body', (({ tracer, args }) => {
      const input = tracer.contract.bodyAs('application/json')
      const type = oneOf(args[0])
      // Where the class is not known, the body remains an input without a type.
      if (type.is !== 'type') return { is: 'input', input }
      // Noting the class on the input gives the body its type. The instance returned lets the
      // handler's use of its members be followed.
      input.typed = { type: { is: 'named', name: type.code.name, of: [] }, module: type.module }
      return tracer.instance(input.typed)
    }) as Native),
  }),
  'ServerResponse.ok': answer('200'),
  'ServerResponse.created': answer('201'),
  'ServerResponse.accepted': answer('202'),
  'ServerResponse.noContent': answer('204'),
  'ServerResponse.badRequest': answer('400'),
  'ServerResponse.notFound': answer('404'),
  'ServerResponse.status': ({ args }) => built({ status: statusOf(args[0]) ?? '200' }),
  'response.bodyValue': ({ self, args }) =>
    built({ ...builtIn(self), ...(args[0] && { value: args[0] }) } satisfies Built),
}
