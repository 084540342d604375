/*
 * Replays Spring's functional routing on `Router` objects that travel inside outside values. Calls
 * such as `GET`, `nest` and `add` put routes or other routers into the router they are called on
 * and return it, so that a chain goes on with the same one. A route carries its handler and
 * `read`, which follows the handler and notes its replies in the contract, while the
 * `ServerRequest` calls met on the way note path, query and body there. `serveBeans` gives the
 * routers made by bean methods their prefix and registers them as apps.
 */
import type { TypeCode } from '../../code'
import type { Contract } from '../../program/contract'
import { type Call, type Knowledge, methodsOf, type Native, type Tracing } from '../../program/natives'
import { Noted } from '../../program/once'
import {
  allOf,
  type Module,
  oneOf,
  outside,
  pathIn,
  plainTextOf,
  unknown,
  type Value,
} from '../../program/values'
import { each } from '../../types/basics'
import { followHandlers } from '../follow-handlers'
import { methodOf } from '../marks'
import { braces } from '../path-styles'
import { type Reading, Router, Routers, routerValue, routerWith } from '../routes'
import { statusOf } from '../status'
import { type Built, built, builtIn } from './built-responses'
import { annotated } from './filter-outcomes'
import { noteSecurity } from './who-may-call'

// Spring without controllers: `route().GET("/users/{id}", handler::show).nest(path("/admin"), …).build()`.

/** `@GetMapping("/")` below `/cars` answers at `/cars/` alone. */
export const style = braces(true)
/** What is nested below `/cars` also answers there as `/`. */
const lenient = braces()
const verbs = 'GET POST PUT PATCH DELETE HEAD OPTIONS'.split(' ')
const routes = 'spring.Routes'
const routerOf = routerWith(lenient)

/** `GET("/users").and(accept(APPLICATION_JSON))` */
interface Predicate {
  /**
   * Left out by `path(…)`; the route is then added with `*` as its method.
   */
  method?: string
  path: string
}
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

/** Whose query was handed out as a whole. */
const handedQuery = new Noted<Contract>()

function read(reading: Reading): void {
  const { contract, tracer } = reading
  followHandlers(
    reading,
    () => [outside('ServerRequest')],
    (value) => {
      const response = builtIn(value)
      // A handler may yield values that aren't responses; they add no reply.
      if (!response) return
      contract.reply({
        status: response.status ?? '200',
        ...(response.value && { value: response.value, mediaType: 'application/json' }),
      })
    },
  )
  // Code that wasn't followed asks for its parts.
  if (handedQuery.in(tracer) === contract && contract.query.members.size === 0)
    contract.gaps.add('query-unknown')
  // No controller method or class stands behind such a route, so both lists are set empty before
  // security is noted.
  annotated.set(tracer, { method: [], type: [] })
  noteSecurity(reading)
}

/** `accept(APPLICATION_JSON)` says nothing of the address. */
const placeIn = (value: Value | undefined): string => {
  const said = predicateIn(value)
  const one = oneOf(value)
  // A bare call such as `accept()` or `RequestPredicates.accept()` counts as a condition without
  // an address. Something like `paths.admin()` has another owner and is still read as a path.
  const isOther = one.is === 'outside' && /^(?:RequestPredicates\.)?\w+\(\)$/.test(one.path) && !said
  return said?.path ?? (isOther ? '' : pathIn(value))
}

const add = (call: Call, method: string, path: string, handler: Value): void => {
  const { module, line } = call
  // The handler isn't followed yet; that happens when `read` is called for the route.
  routerOf(call).add({ is: 'route', route: { method, path, module, line, handlers: [handler], read } })
}

const begin: Native = (call) => {
  const router = routerValue(routes, Routers.of(call.tracer).make(lenient))
  const said = predicateIn(call.args[0])
  // `route(…)` has no router to be called on, so the new one is put in as `self`, where `add`
  // looks for it. Without a readable predicate the router starts empty, to be filled by the calls
  // chained to it.
  if (said) add({ ...call, self: router }, said.method ?? '*', said.path, call.args[1] ?? unknown)
  return router
}

/** All below a path: given as a function that adds to it, or that makes it. What documents it follows. */
const nest: Native = (call) => {
  const { tracer, args, module } = call
  const inner = routerValue(routes, Routers.of(tracer).make(lenient))
  // A function after the first argument is preferred; otherwise the last argument is taken as the
  // finished router.
  const fill = args.slice(1).find(({ is }) => is === 'function') ?? args.at(-1) ?? unknown
  const made = oneOf(fill.is === 'function' ? tracer.call(fill, [inner], module) : fill)
  // A function may return a router of its own, which then counts. If it returns nothing of the
  // kind, as a block that only adds routes does, the router it was handed has been filled.
  const router = made.is === 'outside' && made.data instanceof Router ? made.data : (inner.data as Router)
  routerOf(call).add({ is: 'router', path: placeIn(args[0]), router })
  return call.self
}

/** `nest(path("/users"), route(GET("/"), handler::all))`, by itself */
const nested: Native = (call) =>
  nest({ ...call, self: routerValue(routes, Routers.of(call.tracer).make(lenient)) })

const merge: Native = (call) => {
  // An argument may stand for several possible values, and the router in each of them is merged.
  // The empty path leaves their addresses as they are below this router.
  for (const one of call.args.flatMap(allOf)) {
    if (one.is === 'outside' && one.data instanceof Router) {
      routerOf(call).add({ is: 'router', path: '', router: one.data })
    }
  }
  return call.self
}

/** Routes that are beans are served below `start`; others are added by the code that gets them. */
export function serveBeans(tracer: Tracing, type: TypeCode, module: Module, start: string): void {
  for (const code of type.methods) {
    const isRoutes = code.returns?.is === 'named' && code.returns.name === 'RouterFunction'
    if (!isRoutes || !code.marks.some(({ name }) => name === 'Bean')) continue
    const made = oneOf(tracer.call(methodOf(code, type, module), [], module))
    // A bean whose result can't be traced to a router is passed over, as there would be nothing to
    // set a prefix on.
    if (made.is !== 'outside' || !(made.data instanceof Router)) continue
    made.data.prefix = start
    Routers.of(tracer).apps.add(made.data)
  }
}

const answer =
  (status: string): Native =>
  () =>
    built({ status })

export const springRoutes: Knowledge['calls'] = {
  ...each('RouterFunctions.route SpringdocRouteBuilder.route route', begin),
  ...each('RouterFunctions.nest nest', nested),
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
          // `GET("/users", accept(JSON), handler::list)`; without a path it answers where the router stands.
          const [first] = call.args
          // Found by its kind and not its position, since predicates are outside values and any
          // number of them may stand before it.
          const handler = call.args.find(
            ({ is }) => is === 'function' || is === 'object' || is === 'instance',
          )
          // In `GET(handler)` the first argument is the handler itself, so the path is empty. If
          // no argument looks like a handler, the second is taken, and unknown if there is none.
          add(call, name, first === handler ? '' : placeIn(first), handler ?? call.args[1] ?? unknown)
          return call.self
        },
      ]),
    ),
    // Like `begin`, but it adds to the router at hand; a predicate that can't be read adds no
    // route and the chain goes on.
    andRoute: (call) => {
      const said = predicateIn(call.args[0])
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
      // Only a class literal tells the body's type. Anything else leaves the input untyped, so
      // that its shape can come only from how it is used.
      if (type.is !== 'type') return { is: 'input', input }
      // The type is noted on the input and also used for the instance returned, so the contract
      // and the code that goes on with the body agree on it.
      input.typed = { type: { is: 'named', name: type.code.name, of: [] }, module: type.module }
      return tracer.instance(input.typed)
    }) as Native),
  }),
  // `request.exchange().getRequest().getQueryParams()` is read by names, mostly elsewhere.
  'ServerRequest.exchange': () => outside('ServerWebExchange'),
  'ServerWebExchange.getRequest': () => outside('ServerHttpRequest'),
  ...each('ServerRequest.queryParams ServerHttpRequest.getQueryParams', (({ tracer }) => {
    // Remembers which contract gave its query away whole. After the handler is followed, `read`
    // adds the gap `query-unknown` if no parameter was named by then.
    handedQuery.set(tracer, tracer.contract)
    return { is: 'input', input: tracer.contract.query }
  }) as Native),
  // What of them is read, functions do that get the whole form.
  ...each('ServerRequest.multipartData ServerRequest.formData', (({ tracer: { contract } }) => {
    const input = contract.bodyAs('multipart/form-data')
    // Noted at once, whereas for the query `read` waits to see whether names turn up.
    contract.gaps.add('body-schema-unknown')
    return { is: 'input', input }
  }) as Native),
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
