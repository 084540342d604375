/*
 * Turns calls on a gorilla/mux router into routes, guards and nested routers of a `Router`. Calls
 * on the router itself give back a `mux.Route` value, whose `self` is that router and whose `data`
 * is a `Waiting` that the rest of the chain reads and changes. Routes are shared objects, so a
 * later `Methods` or `Path` also alters one that the router already holds. `HandleFunc` enters its
 * route at once, while chains begun with `Path` or `Methods` enter theirs when the handler comes.
 */
import { type Call, methodsOf, type Native } from '../program/natives'
import { outside, pathIn, plainTextOf, unknown, type Value } from '../program/values'
import { each } from '../types/basics'
import type { Framework } from './framework'
import { httpKnowledge } from './go-handlers'
import { mounts, readHandler } from './go-served'
import { braces } from './path-styles'
import { type Route, Routers, routerValue } from './routes'
import { handlersIn } from './script-handlers'

const style = braces(true)
const router = 'mux.Router'
const routerOf = ({ tracer, self }: Call) => Routers.of(tracer).behind(self, style)

/** A route says its method after its path and handler: `r.HandleFunc("/users", list).Methods("GET")`. */
interface Waiting {
  /**
   * Empty after `PathPrefix` and `NewRoute`, which name no route yet; `setHandler` and
   * `setMethods` tell such chains apart by that.
   */
  routes: Route[]
  path: string
  /** Answers all below that path. */
  handler?: Value
}

const handle: Native = (call) => {
  const { args, module, line } = call
  const route: Route = {
    method: '*',
    path: pathIn(args[0]),
    module,
    line,
    handlers: [args[1] ?? unknown],
    read: readHandler,
  }
  // Entered with method `*`, which stands if no `Methods` follows.
  routerOf(call).add({ is: 'route', route })
  return outside('mux.Route', {
    self: call.self!,
    data: { routes: [route], path: route.path } satisfies Waiting,
  })
}

/** `r.Methods("GET").Path("/users").HandlerFunc(list)` says the same in another order. */
const begin =
  (change: (route: Route, call: Call) => void): Native =>
  (call) => {
    const route: Route = {
      method: '*',
      path: '',
      module: call.module,
      line: call.line,
      handlers: [],
      read: readHandler,
    }
    change(route, call)
    // `isNew` marks routes that no router holds yet; `setHandler` enters them.
    return outside('mux.Route', {
      self: call.self!,
      data: { routes: [route], path: route.path, isNew: true },
    })
  }

const waiting = ({ self }: Call) =>
  self?.is === 'outside' ? (self.data as Waiting & { isNew?: boolean }) : undefined

const setMethods: Native = (call) => {
  const data = waiting(call)
  // `OPTIONS` and texts that can't be read drop out; if none is left, the route keeps the method
  // it had.
  const [first, ...more] = call.args
    .flatMap((one) => plainTextOf(one)?.toUpperCase() ?? [])
    .filter((one) => one !== 'OPTIONS')
  // `r.PathPrefix("/files").Handler(files).Methods("GET")`; without a method it is mostly a folder of files.
  if (data?.handler && first) {
    const handlers = [data.handler]
    const { module, line } = call
    const route = { method: first, path: data.path, module, line, handlers, read: readHandler }
    Routers.of(call.tracer).behind(ownerOf(call), style).add({ is: 'route', route })
    data.routes.push(route)
    // Without this a second `Methods` on the chain would enter the handler again.
    delete data.handler
  }
  const route = data?.routes[0]
  if (!route || !first) return call.self
  route.method = first
  for (const method of more) {
    // One route holds one method: `HandleFunc("/users", f).Methods("GET", "POST")` turns the `*`
    // route into GET and adds a copy for POST.
    const other = { ...route, method }
    data.routes.push(other)
    // Copies of a new route wait for `setHandler`, which enters all in `routes`; adding them here
    // too would double them.
    if (!data.isNew) Routers.of(call.tracer).behind(ownerOf(call), style).add({ is: 'route', route: other })
  }
  return call.self
}

/**
 * In a chain `self` is the `mux.Route`, and the router is one step further in.
 */
const ownerOf = ({ self }: Call) => (self?.is === 'outside' ? self.self : undefined)

const setHandler: Native = (call) => {
  const data = waiting(call)
  // `mounts` enters the router it finds, so the test for an empty `routes` must come first.
  const mounted =
    data?.routes.length === 0 &&
    mounts(call, Routers.of(call.tracer).behind(ownerOf(call), style), call.args[0])
  // A handler that is no router is kept back, and becomes a route once a method is named.
  if (data && !mounted && data.routes.length === 0 && call.args[0]) data.handler = call.args[0]
  for (const route of data?.routes ?? []) {
    route.handlers = [call.args[0] ?? unknown]
    if (data?.isNew) Routers.of(call.tracer).behind(ownerOf(call), style).add({ is: 'route', route })
  }
  return call.self
}

const setPath: Native = (call) => {
  // Goes through all, since `Methods` may have made copies before the path was known.
  for (const route of waiting(call)?.routes ?? []) route.path = pathIn(call.args[0])
  return call.self
}

const sub: Native = (call) => {
  // Put into the outer router while still empty; what is later registered on the returned value
  // lands below the prefix, so `/users` on `PathPrefix("/api").Subrouter()` is found under `/api`.
  const inner = Routers.of(call.tracer).make(style)
  Routers.of(call.tracer)
    .behind(ownerOf(call), style)
    .add({ is: 'router', path: waiting(call)?.path ?? '', router: inner })
  return routerValue(router, inner)
}

export const gorillamux: Framework = {
  style,
  uses: /"github\.com\/gorilla\/mux"/,
  calls: {
    ...httpKnowledge.calls,
    'mux.NewRouter': ({ tracer }) => routerValue(router, Routers.of(tracer).make(style, true)),
    ...methodsOf([router], {
      ...each('HandleFunc Handle', handle),
      PathPrefix: (call) =>
        outside('mux.Route', {
          self: call.self!,
          data: { routes: [], path: pathIn(call.args[0]) } satisfies Waiting,
        }),
      Path: begin((route, call) => {
        route.path = pathIn(call.args[0])
      }),
      Methods: begin((route, call) => {
        route.method = plainTextOf(call.args[0])?.toUpperCase() ?? '*'
      }),
      NewRoute: (call) =>
        outside('mux.Route', { self: call.self!, data: { routes: [], path: '' } satisfies Waiting }),
      Use: (call) => {
        routerOf(call).add({ is: 'guards', guards: handlersIn(call.args) })
        return unknown
      },
      ...each('StrictSlash SkipClean UseEncodedPath', ({ self }: Call) => self),
    }),
    ...methodsOf(['mux.Route'], {
      Methods: setMethods,
      ...each('HandlerFunc Handler', setHandler),
      Path: setPath,
      Subrouter: sub,
      ...each('Name Queries Headers Schemes Host', ({ self }: Call) => self),
    }),
    'mux.Vars': ({ tracer }) => ({ is: 'input', input: tracer.contract.path }),
  },
  members: httpKnowledge.members!,
}
