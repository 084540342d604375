import { type Call, methodsOf, type Native, type Tracing } from '../../program/natives'
import {
  type Module,
  type Outside,
  oneOf,
  outside,
  pathIn,
  plainTextOf,
  type Scope,
  unknown,
  type Value,
} from '../../program/values'
import { each } from '../../types/basics'
import type { Framework } from '../framework'
import { handlersIn, sourceOf } from '../handler-code'
import { patterns } from '../path-styles'
import { joinPaths, type Reading, type Route, Routers, routerValue, routerWith } from '../routes'
import { httpKnowledge } from './handlers'
import { mounts, readHandler } from './served'

const style = patterns(true)
const router = 'mux.Router'
const routerOf = routerWith(style)

/** What a route says, in any order: `r.Name("list").Path("/users").Methods("GET").HandlerFunc(list)`. */
interface Said {
  path: string
  /** It answers that path alone, and not all below it. */
  isExact?: true
  methods: string[]
  /** It answers only requests that have these: `r.Queries("page", "{page:[0-9]+}")`. */
  asks: { in: 'query' | 'header'; name: string }[]
  handler?: Value
  /** The operations that it stands for by now. */
  routes: Route[]
  module: Module
  line: number
}

const ownerOf = ({ self }: Call) => (self?.is === 'outside' ? self.self : undefined)

const begin = (call: Call, more: Partial<Said> = {}): Call => {
  const { module, line, self } = call
  const data: Said = { path: '', methods: [], asks: [], routes: [], module, line, ...more }
  return { ...call, self: outside('mux.Route', { data, ...(self && { self }) }) }
}

/** Whether a handler, or one that it was put around, reads the address itself. */
function readsAddress(tracer: Tracing, value: Value, depth = 0): boolean {
  const one = oneOf(value)
  if (one.is !== 'function' || depth > 4) return false
  if (/\.URL\.Path\b/.test(sourceOf(tracer, one))) return true
  for (let at: Scope | undefined = one.scope; at?.parent; at = at.parent)
    for (const inner of at.names.values()) if (readsAddress(tracer, inner, depth + 1)) return true
  return false
}

/** Says more of a route, and makes operations of what is known of it by now. */
const say =
  (change: (said: Said, call: Call) => void): Native =>
  (call) => {
    const said = call.self?.is === 'outside' ? (call.self.data as Said | undefined) : undefined
    if (!said) return call.self
    change(said, call)
    const { path, handler, methods, asks, isExact, routes, module, line } = said
    // Without a method, what answers all below a path is mostly a folder of files.
    if (!handler || (!isExact && !methods.some((one) => one !== 'OPTIONS'))) return call.self
    // `PathPrefix("/files").Handler(send)` answers `/files/a/b`, too.
    const isBelow = !isExact && readsAddress(call.tracer, handler)
    const known = {
      path: isBelow ? joinPaths(path, '/{path}') : path,
      module,
      line,
      handlers: [handler],
      read: (reading: Reading) => {
        for (const one of asks) reading.contract[one.in].get(one.name).required = true
        readHandler(reading)
      },
    }
    for (const [index, method] of (methods.length > 0 ? methods : ['*']).entries()) {
      const route = routes[index]
      if (route) Object.assign(route, known, { method })
      else {
        const added = { ...known, method }
        routes.push(added)
        Routers.of(call.tracer).behind(ownerOf(call), style).add({ is: 'route', route: added })
      }
    }
    return call.self
  }

const setPath = say((said, { args }) => {
  said.path = joinPaths(said.path, pathIn(args[0]))
  said.isExact = true
})

const setHandler = say((said, call) => {
  const [handler] = call.args
  const router = Routers.of(call.tracer).behind(ownerOf(call), style)
  if (said.isExact || !mounts(call, router, handler)) said.handler = handler ?? unknown
})

/** Each name is followed by what it has to be. */
const asking = (place: 'query' | 'header') =>
  say((said, { args }) => {
    for (const [at, one] of args.entries()) {
      const name = at % 2 === 0 ? plainTextOf(one) : undefined
      if (name) said.asks.push({ in: place, name })
    }
  })

const words: Record<string, Native> = {
  Path: setPath,
  PathPrefix: say((said, { args }) => {
    said.path = joinPaths(said.path, pathIn(args[0]))
  }),
  Methods: say((said, { args }) => {
    const named = args.flatMap((one) => plainTextOf(one)?.toUpperCase() ?? [])
    // Browsers ask with this one before others.
    const others = named.filter((one) => one !== 'OPTIONS')
    said.methods = others.length > 0 ? others : named
  }),
  Queries: asking('query'),
  ...each('Headers HeadersRegexp', asking('header')),
  ...each('Name Schemes Host MatcherFunc', ({ self }: Call) => self),
}

const sub: Native = (call) => {
  const inner = Routers.of(call.tracer).make(style)
  const { path } = (call.self as Outside).data as Said
  Routers.of(call.tracer).behind(ownerOf(call), style).add({ is: 'router', path, router: inner })
  return routerValue(router, inner)
}

export const gorillamux: Framework = {
  style,
  uses: /"github\.com\/gorilla\/mux"/,
  calls: {
    ...httpKnowledge.calls,
    'mux.NewRouter': ({ tracer }) => routerValue(router, Routers.of(tracer).make(style, true)),
    ...methodsOf([router], {
      ...each('HandleFunc Handle', ((call) => {
        const [path, handler] = call.args
        const made = begin(call, { path: pathIn(path), isExact: true })
        return setHandler({ ...made, args: [handler ?? unknown] })
      }) as Native),
      NewRoute: (call) => begin(call).self,
      // What a route can say, a router can: that is a new one.
      ...Object.fromEntries(
        Object.entries(words).map(([name, native]): [string, Native] => [
          name,
          (call) => native(begin(call)),
        ]),
      ),
      Use: (call) => {
        routerOf(call).guard(handlersIn(call.args))
        return unknown
      },
      ...each('StrictSlash SkipClean UseEncodedPath', ({ self }: Call) => self),
    }),
    ...methodsOf(['mux.Route'], {
      ...words,
      ...each('HandlerFunc Handler', setHandler),
      Subrouter: sub,
    }),
    'mux.Vars': ({ tracer }) => ({ is: 'input', input: tracer.contract.path }),
  },
  members: httpKnowledge.members!,
}
