import { joined as joinedPath } from '../../program/links/paths'
import type { Call, Native, Tracing } from '../../program/natives'
import { Noted, once } from '../../program/once'
import {
  type Module,
  membersOf,
  type Outside,
  oneOf,
  outside,
  pathIn,
  plainTextOf,
  unknown,
  type Value,
} from '../../program/values'
import { brackets, type PathStyle } from '../path-styles'
import { joinPaths, type Route, type Router, Routers } from '../routes'
import { middlewareIn, unknownGuard } from './laravel-middleware'

// Routes stand in groups, and these in files that the framework loads: each says what stands before all within.

/** Lumen leaves out what stands in brackets: `/users[/{id}]`. */
export const style: PathStyle = { forms: brackets.forms, isReplacing: true }

/** What `Route::prefix('api')->middleware('auth')` has gathered for the group that follows. */
interface Around {
  prefix: string
  guards: string[]
  controller?: Value
  /** Where the names of its controllers begin. */
  space?: string | undefined
}

const groups = once((): Router[] => [])
const roots = once((): Map<Module, Router> => new Map())
/** What the groups around a route say of its handler. */
export const controllerNow = new Noted<Value>()
export const spaceNow = new Noted<string>()

/** Where routes go just now: groups stand in each other. */
export const routerNow = ({ tracer, module }: Pick<Call, 'tracer' | 'module'>): Router => {
  return groups(tracer).at(-1) ?? rootOf(tracer, module)
}

/** A file that the program doesn't load itself: the framework does, each below a prefix of its own. */
function rootOf(tracer: Tracing, module: Module): Router {
  const known = roots(tracer).get(module)
  if (known) return known
  const router = Routers.of(tracer).make(style, true)
  const [, name] = /(?:^|\/)routes\/(\w+)\.php$/.exec(module.path) ?? []
  if (name === 'api') router.prefix = name
  // The code that loads any other file decides its prefix and middleware.
  const guard = name === 'api' ? name : /(?:^|\/)routes\/(?!web\.php$)/.test(module.path) && unknownGuard
  if (guard) router.add({ is: 'guards', guards: [guardNamed(guard)] })
  roots(tracer).set(module, router)
  return router
}

const guardNamed = (name: string) =>
  name === unknownGuard ? unknown : outside('laravel.guard', { data: name })

export const aroundIn = (value: Value | undefined): Around => {
  const one = oneOf(value) as Outside
  return one.path === 'laravel.Around' ? (one.data as Around) : { prefix: '', guards: [] }
}

export const gather =
  (change: (around: Around, call: Call) => Partial<Around>): Native =>
  (call) => {
    const around = aroundIn(call.self)
    return outside('laravel.Around', { data: { ...around, ...change(around, call) } })
  }

/** @param given what the function gets that fills it */
export const group = (call: Call, given: Value = outside('Route')): Value => {
  const { tracer, args, module } = call
  const around = aroundIn(call.self)
  // Before version 8, what is around stood in an array.
  const said = args.length > 1 ? membersOf(args[0]) : new Map<string, Value>()
  const router = Routers.of(tracer).make(style)
  const own = said.get('middleware')
  const guards = [...around.guards, ...(own ? middlewareIn([own]) : [])]
  router.add({ is: 'guards', guards: guards.map(guardNamed) })
  routerNow(call).add({ is: 'router', path: joinPaths(around.prefix, pathIn(said.get('prefix'))), router })
  const stack = groups(tracer)
  stack.push(router)
  const before = controllerNow.in(tracer)
  const space = spaceNow.in(tracer)
  const inner = (plainTextOf(said.get('namespace')) ?? around.space)?.replace(/^\\/, '')
  if (inner) spaceNow.set(tracer, space ? `${space}\\${inner}` : inner)
  if (around.controller) controllerNow.set(tracer, around.controller)
  const fill = args.at(-1) ?? unknown
  if (fill.is === 'text') load(call, fill)
  else tracer.call(fill, [given], module)
  controllerNow.set(tracer, before)
  spaceNow.set(tracer, space)
  stack.pop()
  return unknown
}

/** A file may be loaded again, into another group. */
function load(call: Call, file: Value): void {
  const path = plainTextOf(file)?.replace(/^\//, '')
  const other = path === undefined ? undefined : call.tracer.program.module(joinedPath('', path) ?? path)
  if (other?.state === 'done') other.state = 'fresh'
  call.tracer.invoke(outside('require'), { ...call, args: [file] })
}

/** `withRouting(api: __DIR__.'/../routes/api.php', apiPrefix: 'v1', then: function () { … })` */
export const withRouting: Native = (call) => {
  const { tracer, named, module, self } = call
  const place = (name: string, prefix: string) => {
    const said = oneOf(named.get(name))
    for (const file of said.is === 'list' ? said.items : [said]) {
      if (file.is !== 'text') continue
      const around: Around = { prefix, guards: [name] }
      group({ ...call, self: outside('laravel.Around', { data: around }), args: [file] })
    }
  }
  place('web', '')
  place('api', named.has('apiPrefix') ? pathIn(named.get('apiPrefix')) : 'api')
  for (const name of ['then', 'using']) {
    const fill = named.get(name)
    if (fill) tracer.call(fill, [outside('Route')], module)
  }
  return self
}

/** Reads first what providers say of route files, such as their prefix. */
export function placeFiles(tracer: Tracing): void {
  const { program } = tracer
  const isProvider = (path: string) => /Provider\.php$|(?:^|\/)Providers\/[^/]+\.php$/.test(path)
  for (const path of program.paths) {
    if (!isProvider(path) && !/(?:^|\/)bootstrap\/app\.php$/.test(path)) continue
    if (!placing.test(program.excerpt(path, 1, Number.POSITIVE_INFINITY))) continue
    const module = program.module(path)
    if (!module) continue
    tracer.run(module)
    for (const type of module.types.values()) {
      // Only those that build on it are registered.
      if (type.code.abstract) continue
      const self = tracer.call(type, [], module)
      for (const name of ['register', 'boot', 'map']) {
        if (type.code.methods.some((one) => one.name === name))
          tracer.call(tracer.member(self, name, module), [outside('Route')], module)
      }
    }
  }
}

/** Stands in each file that loads others with routes, or says how all answers are wrapped. */
const placing =
  /\bRoute(?:::|r\b)|Facades\\Route\b|\brouter?->|withRouting|loadRoutesFrom|RouteServiceProvider|withoutWrapping|aliasMiddleware|middlewareGroup/

/** What was added by one call may still be changed by the next. */
export interface Added {
  guards: string[]
  routes: Route[]
}
export const addedBy = ({ self }: Call) => (self as Outside).data as Added

/** `->middleware('auth')` after a route, or after all of a resource */
export const standingBefore =
  (said: (name: string) => string): Native =>
  (call) => {
    addedBy(call).guards.push(...middlewareIn(call.args).map(said))
    return call.self
  }
