import type { Call, Knowledge, Native, Tracing } from '../../program/natives'
import { Noted } from '../../program/once'
import { type Module, oneOf, outside, pathIn, plainTextOf, unknown, type Value } from '../../program/values'
import type { PathStyle } from '../path-styles'
import { Routers, routerValue } from '../routes'

// A program whose folders say what is in them: `app/router.js` is handed an app, which has all of `app/controller/`.

const app = 'egg.Application'
const folderOfApp = new Noted<string>()
/**
 * Made at the first use of `app.router` and given back afterwards, so that routes from several
 * files land in one router.
 */
const routerOfApp = new Noted<Value>()
const controllers = 'egg.Controllers'

/** A file or a folder of controllers by the name that the program gives it: `user_info.js` is `userInfo`. */
function controllerAt(tracer: Tracing, folder: string, name: string): Value {
  const { program, names } = tracer
  for (const path of program.paths) {
    if (!path.startsWith(`${folder}/`)) continue
    // Below `app/controller`, the path `app/controller/admin/user.js` gives `admin` and the rest
    // `user.js`. A rest means that the name is a folder, which is returned for the next name to be
    // looked up in.
    const [first = '', ...rest] = path.slice(folder.length + 1).split('/')
    const own = first.replace(/\.\w+$/, '')
    // `user_info` becomes `userInfo`. The comparison then ignores case, so `UserInfo` finds the
    // file as well.
    const known = own.replace(/[_-]+(\w)/g, (_, letter: string) => letter.toUpperCase())
    if (known.toLowerCase() !== name.toLowerCase()) continue
    if (rest.length > 0) return outside(controllers, { data: `${folder}/${first}` })
    const module = program.module(path)
    const given =
      module && oneOf(names.exported(module, 'default', 'value') ?? names.exported(module, '*', 'value'))
    if (!module || !given) return unknown
    // `module.exports = app => class extends app.Controller { … }`
    const made = given.is === 'function' ? oneOf(tracer.call(given, [outside(app)], module)) : given
    // A class is instantiated without arguments so that its methods can be reached as members; an
    // exported object is used directly.
    return made.is === 'type' ? tracer.call(made, [], module) : made
  }
  return unknown
}

/**
 * The path is what follows the address of the resource. Routes are added in this order, which puts
 * `/new` before `/:id`, a pattern that would match it too.
 */
const actions: [name: string, method: string, path: string][] = [
  ['index', 'GET', ''],
  ['new', 'GET', '/new'],
  ['show', 'GET', '/:id'],
  ['edit', 'GET', '/:id/edit'],
  ['create', 'POST', ''],
  ['update', 'PUT', '/:id'],
  ['destroy', 'DELETE', '/:id'],
]

/** `home.index` means that method of that file. */
export function named({ tracer, module }: Call, handler: Value): Value {
  // `'home.index'` looks up `home` in the controller folder and then `index` in what that gives.
  // Handlers that aren't text, or programs with no noted folder, come back unchanged.
  const said = plainTextOf(handler)
  const root = folderOfApp.in(tracer)
  if (said === undefined || root === undefined) return handler
  return said
    .split('.')
    .reduce(
      (of, name) => tracer.member(of, name, module),
      outside(controllers, { data: `${root}/controller` }) as Value,
    )
}

/** @param add adds a route for a method */
export const egg = (style: PathStyle, add: (method: string) => Native): Knowledge => ({
  calls: {
    // `router.resources('posts', '/posts', controller.posts)`
    '@koa/router.resources': (call) => {
      // A text in second place means that a route name comes first: `('posts', '/posts', posts)`
      // takes its path from the second argument, `('/posts', posts)` from the first.
      const isNamed = oneOf(call.args[1]).is === 'text'
      const path = pathIn(call.args[isNamed ? 1 : 0])
      const handlers = call.args.slice(isNamed ? 2 : 1)
      const last = named(call, handlers.at(-1) ?? unknown)
      for (const [name, method, rest] of actions) {
        // An action that the controller lacks gets no route; for the others the handlers before
        // the controller are kept in front of the action.
        const one = oneOf(call.tracer.member(last, name, call.module))
        const text: Value = { is: 'text', text: path + rest }
        if (one.is === 'function') add(method)({ ...call, args: [text, ...handlers.slice(0, -1), one] })
      }
      return call.self
    },
    '@koa/router.namespace': (call) => {
      // The new router hangs below the old one and is what the call returns, so routes added to
      // the result get the prefix and those of the old router don't.
      const router = Routers.of(call.tracer).make(style)
      Routers.of(call.tracer)
        .behind(call.self, style)
        .add({ is: 'router', path: pathIn(call.args[0]), router })
      return routerValue('@koa/router', router)
    },
  },
  members: {
    [`${app}.router`]: (_, tracer) => {
      const made = routerOfApp.in(tracer) ?? routerValue('@koa/router', Routers.of(tracer).make(style, true))
      routerOfApp.set(tracer, made)
      return made
    },
    [`${app}.controller`]: (_, tracer) =>
      outside(controllers, { data: `${folderOfApp.in(tracer)}/controller` }),
    [`${controllers}.*`]: (self, tracer, name) =>
      self.is === 'outside' && typeof self.data === 'string'
        ? controllerAt(tracer, self.data, name)
        : unknown,
    'egg.Controller.ctx': () => outside('koa.Context'),
    [`${app}.Controller.ctx`]: () => outside('koa.Context'),
  },
})

/** The framework calls `app/router.js`, which may only hand the app on to other files. */
export function readEgg(tracer: Tracing, modules: readonly Module[]): void {
  const { program, names } = tracer
  // `server/app/router.js` gives `server/app`. The match has no groups, so each path yields one
  // folder at most, and the set drops repeats.
  const folders = new Set(modules.flatMap(({ path }) => /^(?:.*?\/)?app(?=\/)/.exec(path) ?? []))
  for (const folder of folders) {
    const path = ['js', 'ts'].map((ending) => `${folder}/router.${ending}`).find((one) => program.has(one))
    // An `app/router` file alone isn't enough: there must also be a `controller` folder beside it.
    const module = path && program.isFolder(`${folder}/controller`) && program.module(path)
    if (!module) continue
    folderOfApp.set(tracer, folder)
    const start = names.exported(module, 'default', 'value') ?? names.exported(module, '*', 'value')
    if (start) tracer.call(start, [outside(app)], module)
  }
}
