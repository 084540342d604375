/*
 * Follows route collections that a program builds by hand. `Route` gives a value that carries its
 * path, controller and methods, and nothing is registered until `add` reads them and puts routes
 * into the router behind the collection. The `answer` passed in turns the controller's text into
 * handlers.
 */
import { type Call, methodsOf, type Native, type Tracing } from '../../program/natives'
import {
  itemsOf,
  type Module,
  membersOf,
  oneOf,
  outside,
  pathIn,
  plainTextOf,
  unknown,
  type Value,
} from '../../program/values'
import type { PathStyle } from '../path-styles'
import { joinPaths, type Route, Routers, routerIn, routerValue } from '../routes'

// Programs with loaders of their own put routes into collections: `$routes->add('ping', new Route('/ping'))`.

const collection = 'symfony.RouteCollection'
const single = 'symfony.Route'

/**
 * Travels as the `data` of the value that `Route` gives. No `methods` means that the route answers
 * every method.
 */
interface Single {
  path: string
  controller: string
  methods: string[]
  module: Module
  line: number
}

const made: Native = ({ args, named, module, line }) => {
  // A named argument goes before the one at its position; `methods` is the seventh of the
  // constructor, hence 6.
  const said = (name: string, at: number): Value | undefined => named.get(name) ?? args[at]
  const methods = oneOf(said('methods', 6))
  const texts = methods.is === 'list' ? methods.items : [methods]
  const data: Single = {
    path: pathIn(said('path', 0)),
    controller: plainTextOf(membersOf(said('defaults', 1)).get('_controller')) ?? '',
    methods: texts.flatMap((one) => plainTextOf(one)?.toUpperCase() ?? []),
    module,
    line,
  }
  return outside(single, { data })
}

export const collectionCalls = (
  style: PathStyle,
  answer: (tracer: Tracing, controller: string) => Pick<Route, 'handlers' | 'read'>,
): Record<string, Native> => ({
  // The framework takes whatever a loader gives back.
  RouteCollection: ({ tracer }) => routerValue(collection, Routers.of(tracer).make(style, true)),
  Route: made,
  ...methodsOf([single], {
    setMethods: ({ self, args }: Call) => {
      const one = oneOf(self)
      const said = itemsOf(args[0]).flatMap((method) => plainTextOf(method)?.toUpperCase() ?? [])
      // Replaces the methods in the shared data, so an `add` that comes afterwards sees them.
      if (one.is === 'outside') (one.data as Single).methods = said
      return self
    },
  }),
  ...methodsOf([collection], {
    add: ({ tracer, self, args }: Call) => {
      const one = oneOf(args[1])
      if (one.is !== 'outside' || one.path !== single) return unknown
      const { path, controller, methods, module, line } = one.data as Single
      // One route is made for each method: `['GET', 'POST']` gives two with the same path and
      // line, an empty list a single `*`.
      for (const method of methods.length > 0 ? methods : ['*'])
        routerIn(self)?.add({
          is: 'route',
          route: { method, path, module, line, ...answer(tracer, controller) },
        })
      return unknown
    },
    addCollection: ({ self, args }: Call) => {
      const router = routerIn(args[0])
      if (router) routerIn(self)?.add({ is: 'router', path: '', router })
      return unknown
    },
    addPrefix: ({ self, args }: Call) => {
      const router = routerIn(self)
      // The new prefix goes in front of the old one: `/v1` and then `addPrefix('/api')` make
      // `/api/v1`.
      if (router) router.prefix = joinPaths(pathIn(args[0]), router.prefix)
      return unknown
    },
  }),
})
