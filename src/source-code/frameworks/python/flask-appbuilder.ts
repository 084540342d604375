/*
 * Turns view classes given to `add_api`, `add_view` or `add_view_no_menu` into routes. `add` first
 * makes sure that the class builds on one from `flask_appbuilder`, then works out the address it
 * starts at. Next it adds a route for each method marked with `expose`, and last the ready routes
 * of the package's bases that the class has not exposed itself. All views of one tracer share a
 * single router, which the first accepted call makes.
 */
import type { TypeCode } from '../../code'
import type { Native, Tracing } from '../../program/natives'
import { Noted } from '../../program/once'
import {
  allOf,
  itemsOf,
  type Located,
  type Module,
  oneOf,
  outside,
  plainTextOf,
  type Value,
} from '../../program/values'
import { each } from '../../types/basics'
import { allMethods, Marks } from '../marks'
import type { PathStyle } from '../path-styles'
import { joinPaths, type Reading, type Router, Routers } from '../routes'

// Classes whose methods say their addresses, handed to a builder that puts them where they say or are called.

const builder = /^flask_appbuilder\./

/** What a class of views has without a word, by the names of its methods. */
const ready: Record<string, Record<string, [method: string, path: string]>> = {
  ModelRestApi: {
    info: ['GET', '/_info'],
    get: ['GET', '/<pk>'],
    get_list: ['GET', '/'],
    post: ['POST', '/'],
    put: ['PUT', '/<pk>'],
    delete: ['DELETE', '/<pk>'],
  },
  ModelView: {
    list: ['GET', '/list/'],
    show: ['GET', '/show/<pk>'],
    add: ['POST', '/add'],
    edit: ['POST', '/edit/<pk>'],
    delete: ['POST', '/delete/<pk>'],
  },
}

type View = Located<'type'>

/** The classes of the package that a view builds on, by their last names. */
function basesOf(tracer: Tracing, { code, module }: { code: TypeCode; module: Module }): string[] {
  // Follows classes of the program up to those of the package: `Users(Base)` with
  // `Base(ModelRestApi)` gives 'ModelRestApi'. A base that resolves to the class itself is
  // dropped, or the search would not end.
  return code.bases.flatMap((type) => {
    const meaning = tracer.meanings.of({ type, module })
    if (meaning.is === 'defined') return meaning.code === code ? [] : basesOf(tracer, meaning)
    return meaning.is === 'foreign' && builder.test(meaning.name) ? [meaning.name.split('.').at(-1)!] : []
  })
}

/** What a view says of itself; the builder knows the rest. */
function said(tracer: Tracing, view: View, name: string): Value | undefined {
  // An `outside` value with a `self` counts as not said, so that the defaults apply.
  const value = tracer.member(view, name, view.module)
  return value.is === 'outside' && value.self ? undefined : value
}

const textsIn = (value: Value | undefined): string[] =>
  allOf(value)
    .flatMap(itemsOf)
    .flatMap((one) => plainTextOf(one) ?? [])

/**
 * A `route_base` of the class wins, even an empty one. Otherwise an API class `Users` starts at
 * '/api/v1/users', where `version` and `resource_name` can replace the last two parts, and another
 * view `Orders` starts at '/orders'.
 */
function startOf(tracer: Tracing, view: View, bases: readonly string[]): string {
  const text = (name: string) => plainTextOf(said(tracer, view, name))
  const own = text('route_base')
  const name = view.code.name.toLowerCase()
  if (own !== undefined || !bases.some((one) => one.endsWith('Api'))) return own ?? `/${name}`
  return `/api/${text('version') ?? 'v1'}/${text('resource_name') ?? name}`
}

/** `appbuilder.add_api(Users)`: where the builder was made does not matter, it fills the one application. */
const add =
  (style: PathStyle, read: (reading: Reading, owner?: Value) => void): Native =>
  ({ tracer, args }) => {
    const one = oneOf(args[0])
    // An instance is accepted like its class: it is traced back to the class, as the methods and
    // marks are read from there.
    const found = one.is === 'object' && one.type ? tracer.meanings.of(one.type) : undefined
    const view: Value =
      found?.is === 'defined'
        ? { is: 'type', code: found.code, module: found.module, statics: new Map() }
        : one
    const bases = view.is === 'type' ? basesOf(tracer, view) : []
    // Other libraries have methods with these names too. Leaving before `routerOf` means that
    // their calls make no router.
    if (view.is !== 'type' || bases.length === 0) return undefined
    const router = routerOf(tracer, style)
    const start = startOf(tracer, view, bases)
    const marks = new Marks(tracer, view.module, view.code)
    const only = textsIn(said(tracer, view, 'include_route_methods'))
    const except = textsIn(said(tracer, view, 'exclude_route_methods'))
    // An empty `include_route_methods` sets no limit, and a name that is in both lists is left
    // out.
    const isIn = (name: string) => (only.length === 0 || only.includes(name)) && !except.includes(name)
    // Ready routes have no line of their own, so they point to the class.
    const put = (method: string, path: string, handler: Value, line = view.code.line) => {
      const { module } = view
      const route = { method, path: joinPaths(start, path), module, line, handlers: [handler] }
      router.add({ is: 'route', route: { ...route, read: (reading) => read(reading, view) } })
    }
    // Names that the class exposes itself. An own `get_list` at '/all' therefore does not get the
    // ready route at '/' as well.
    const own = new Set<string>()
    for (const method of allMethods(tracer, view)) {
      const { code } = method
      for (const mark of marks.all(code, 'expose')) {
        own.add(code.name)
        if (!isIn(code.name)) continue
        const methods = textsIn(marks.named(mark, 'methods'))
        // A method with two `expose` marks of two methods each gives four routes. Without
        // `methods` it is GET, and without an address '/'.
        for (const one of methods.length > 0 ? methods : ['GET'])
          put(one.toUpperCase(), marks.text(mark, 'url') ?? '/', method, code.line)
      }
    }
    // Bases without an entry in `ready` add nothing. The handler is an `outside` value, since the
    // code of these methods belongs to the package.
    for (const [name, [method, path]] of bases.flatMap((base) => Object.entries(ready[base] ?? {}))) {
      if (!own.has(name) && isIn(name)) put(method, path, outside(`flask_appbuilder.${name}`))
    }
    return view
  }

const ofBuilder = new Noted<Router>()

function routerOf(tracer: Tracing, style: PathStyle): Router {
  // Reuses the router noted for this tracer, so later calls add to the same application.
  const router = ofBuilder.in(tracer) ?? Routers.of(tracer).make(style, true)
  ofBuilder.set(tracer, router)
  return router
}

export const builderCalls = (...how: Parameters<typeof add>): Record<string, Native> =>
  each('any.add_api any.add_view any.add_view_no_menu', add(...how))
