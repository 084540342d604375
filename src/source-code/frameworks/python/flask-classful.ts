/*
 * Gives the methods of a `FlaskView` class their routes when `register` is called on it.
 * `register` works out where the class starts, from the call or from the class itself, and
 * `placesOf` tells for each method which verbs and paths it has below that. The routes go to the
 * router found in the `app` argument; without a known class or router nothing is added.
 */
import type { Native, Tracing } from '../../program/natives'
import { itemsOf, type Located, oneOf, plainTextOf, unknown, type Value } from '../../program/values'
import { each } from '../../types/basics'
import { allMethods } from '../marks'
import { joinPaths, type Reading, routerIn } from '../routes'

// Classes whose methods stand where their names say: `UsersView.register(app)`.

/** What these methods answer; all others stand below their own names. */
const places: Record<string, readonly [method: string, isAboutOne: boolean]> = {
  index: ['GET', false],
  post: ['POST', false],
  get: ['GET', true],
  put: ['PUT', true],
  patch: ['PATCH', true],
  delete: ['DELETE', true],
}

const textsOf = (value: Value | undefined) => itemsOf(value).flatMap((one) => plainTextOf(one) ?? [])

/** `@route('/<id>/lock', methods=['PUT'])`, or where a method stands without that. */
function placesOf(tracer: Tracing, { code, scope }: Located<'function'>): [method: string, path: string][] {
  // Matches `route` and `anything.route`, but not a name such as `my_route`.
  const said = code.marks.filter(({ name }) => /(?:^|\.)route$/.test(name))
  const variables = code.parameters.filter(({ rest }) => !rest).map(({ name }) => `/<${name}>`)
  if (said.length === 0) {
    const [method, isAboutOne] = places[code.name] ?? ['GET', true]
    // With one parameter `id`, `get` stands at '/<id>/' and a method `lock` at '/lock/<id>/', also
    // as GET. `index` and `post` leave parameters out and stand at '/'.
    const start = Object.hasOwn(places, code.name) ? '' : `/${code.name}`
    return [[method, `${start}${isAboutOne ? variables.join('') : ''}/`]]
  }
  return said.flatMap(({ args }) => {
    const values = args.map(({ name, value }) => ({ name, value: tracer.evaluate(value, scope) }))
    // The path is the first argument without a name, or `rule`. If it can't be read, that mark
    // gives no route. Parameters are not added here, as the written path has its own.
    const path = plainTextOf(values.find(({ name }) => !name || name === 'rule')?.value)
    const methods = textsOf(values.find(({ name }) => name === 'methods')?.value)
    return path === undefined
      ? []
      : (methods.length > 0 ? methods : ['GET']).map((one): [string, string] => [one, path])
  })
}

const register =
  (read: (reading: Reading, owner?: Value) => void): Native =>
  ({ tracer, self, args, named, module, line }) => {
    const view = oneOf(self)
    const router = routerIn(named.get('app') ?? args[0])
    if (view.is !== 'type' || !router) return unknown
    // The call wins over the class: first the named argument, then the one at this place, counted
    // with the application at 0, then the attribute of the class.
    const own = (name: string, at: number) =>
      plainTextOf(named.get(name) ?? args[at] ?? tracer.member(view, name, module))
    // `UsersView` without a base of its own stands at '/users'.
    const usual = view.code.name.replace(/View$/, '').toLowerCase()
    const start = joinPaths(
      own('route_prefix', 3) ?? '',
      `/${own('route_base', 1) ?? usual}`.replace(/^\/+/, '/'),
    )
    for (const method of allMethods(tracer, view)) {
      if (isAside.test(method.code.name) || method.code.fixed) continue
      for (const [verb, path] of placesOf(tracer, method))
        router.add({
          is: 'route',
          route: {
            method: verb,
            path: joinPaths(start, path),
            module,
            line,
            handlers: [method],
            // The class goes along as the owner of the method. Module and line of the route are
            // those of the `register` call.
            read: (reading) => read(reading, view),
          },
        })
    }
    return unknown
  }

/** Hooks that the package calls itself: they are no routes. */
const isAside = /^(?:_|before_|after_|register$|make_response$)/

export const classfulCalls = (read: (reading: Reading, owner?: Value) => void): Record<string, Native> =>
  each('flask_classful.FlaskView.register flask_classy.FlaskView.register', register(read))
