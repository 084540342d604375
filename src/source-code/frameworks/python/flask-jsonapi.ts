/*
 * Adds routes for resources whose HTTP methods are answered by a base class of the package. An
 * `Api` call finds or makes the router, `route` works out the methods from the bases of the class
 * and adds one route for each method and path, and `init_app` hangs the router into a blueprint or
 * application that comes later.
 */
import type { TypeCode } from '../../code'
import type { Native, Tracing } from '../../program/natives'
import { itemsOf, type Module, oneOf, plainTextOf, unknown, type Value } from '../../program/values'
import { each } from '../../types/basics'
import { allMethods } from '../marks'
import type { PathStyle } from '../path-styles'
import { type Reading, Routers, routerIn, routerValue } from '../routes'

// Resources whose package answers requests itself; a program says which data they have, and where they stand.

const packages = ['flask_rest_jsonapi', 'flask_combo_jsonapi']

const answers: Record<string, readonly string[]> = {
  ResourceList: ['GET', 'POST'],
  ResourceDetail: ['GET', 'PATCH', 'DELETE'],
  ResourceRelationship: ['GET', 'POST', 'PATCH', 'DELETE'],
}

/** What the class of the package answers that this one builds on. */
function answeredBy(tracer: Tracing, code: TypeCode, module: Module, depth = 0): readonly string[] {
  // Bases are tried in order and the first that leads to an answer wins. A class of the program is
  // followed into its own bases, at most ten deep, so a circle of classes ends. `class
  // UserList(ResourceList)` gives GET and POST.
  for (const type of code.bases) {
    const meaning = tracer.meanings.of({ type, module })
    const found =
      meaning.is === 'defined' && depth < 10
        ? answeredBy(tracer, meaning.code, meaning.module, depth + 1)
        : meaning.is === 'foreign'
          ? (answers[meaning.name.split('.').at(-1)!] ?? [])
          : []
    if (found.length > 0) return found
  }
  return []
}

/** `Api(app, blueprint)` adds to the blueprint, where there is one. */
const make =
  (style: PathStyle): Native =>
  ({ tracer, args, named }) => {
    const home = routerIn(named.get('blueprint') ?? args[1]) ?? routerIn(named.get('app') ?? args[0])
    // Both packages get a value under the first package's name, which is why `route` and
    // `init_app` below are keyed by that name alone.
    return routerValue(`${packages[0]}.Api`, home ?? Routers.of(tracer).make(style))
  }

/** `api.route(UserList, 'user_list', '/users', '/groups/<int:id>/users')` */
const route =
  (style: PathStyle, read: (reading: Reading, owner?: Value) => void): Native =>
  ({ tracer, self, args: [resource, , ...paths], module, line }) => {
    const view = oneOf(resource)
    if (view.is !== 'type') return unknown
    const router = Routers.of(tracer).behind(self, style)
    const said = itemsOf(tracer.member(view, 'methods', view.module)).flatMap((one) => plainTextOf(one) ?? [])
    // A function `get` in the class is found as `GET` and becomes the handler; for the other
    // methods the package answers and the handler is unknown.
    const own = new Map(allMethods(tracer, view).map((one) => [one.code.name.toUpperCase(), one]))
    for (const method of answeredBy(tracer, view.code, view.module)) {
      // A `methods` list on the class can only narrow what the base answers. An empty or
      // unreadable one narrows nothing.
      if (said.length > 0 && !said.includes(method)) continue
      for (const path of paths.flatMap((one) => plainTextOf(one) ?? [])) {
        const handlers = [own.get(method) ?? unknown]
        const answer = (reading: Reading) => {
          read(reading, view)
          // The code that loads or saves its data may still refuse a request.
          if (reading.contract.security.size === 0) reading.contract.gaps.add('auth-unknown')
        }
        // A ResourceList with two paths comes to 2 × 2 = 4 routes.
        router.add({ is: 'route', route: { method, path, module, line, handlers, read: answer } })
      }
    }
    return unknown
  }

export const jsonApiCalls = (...how: Parameters<typeof route>): Record<string, Native> => ({
  ...each(packages.map((one) => `${one}.Api`).join(' '), make(how[0])),
  [`${packages[0]}.Api.route`]: route(...how),
  [`${packages[0]}.Api.init_app`]: ({ tracer, self, args, named }) => {
    // The blueprint is preferred to the application, as in the constructor; with neither, nothing
    // is added.
    const outer = routerIn(named.get('blueprint') ?? args[1]) ?? routerIn(named.get('app') ?? args[0])
    outer?.add({ is: 'router', path: '', router: Routers.of(tracer).behind(self, how[0]) })
    return unknown
  },
})
