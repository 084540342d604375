import { named } from '../../code'
import { joined as joinedPath } from '../../program/links/paths'
import { type Call, methodsOf, type Native, type Tracing } from '../../program/natives'
import { Noted, once } from '../../program/once'
import {
  type Module,
  membersOf,
  type Outside,
  object,
  oneOf,
  outside,
  pathIn,
  plainTextOf,
  textOf,
  unknown,
  type Value,
} from '../../program/values'
import { each } from '../../types/basics'
import { brackets, type PathStyle } from '../path-styles'
import { singularOf } from '../plural'
import { joinPaths, type Route, type Router, Routers } from '../routes'
import { statusOf } from '../status'
import { crud } from './laravel-backpack'
import { forgeryCalls } from './laravel-forgery'
import { ownNames, without } from './laravel-guards'
import { read } from './laravel-handlers'
import { type Action, jsonApiCalls } from './laravel-jsonapi'
import { middlewareCalls, middlewareIn, unknownGuard } from './laravel-middleware'
import { buildsOn, finders } from './laravel-models'
import { packageCalls } from './laravel-packages'
import { page, redirect } from './laravel-responses'
import { listOfTexts } from './laravel-rules'
import { fromTrait, signInCalls } from './laravel-sign-in'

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
const controllerNow = new Noted<Value>()
const spaceNow = new Noted<string>()

/** Where routes go just now: groups stand in each other. */
const routerNow = ({ tracer, module }: Pick<Call, 'tracer' | 'module'>): Router => {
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

const aroundIn = (value: Value | undefined): Around => {
  const one = oneOf(value) as Outside
  return one.path === 'laravel.Around' ? (one.data as Around) : { prefix: '', guards: [] }
}

const gather =
  (change: (around: Around, call: Call) => Partial<Around>): Native =>
  (call) => {
    const around = aroundIn(call.self)
    return outside('laravel.Around', { data: { ...around, ...change(around, call) } })
  }

/** @param given what the function gets that fills it */
const group = (call: Call, given: Value = outside('Route')): Value => {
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
const withRouting: Native = (call) => {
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

const isComponent = buildsOn(/^(?:Component|Page)$/)

/** `[UserController::class, 'show']`, `'UserController@show'`, a class that can be called, a function. */
function handlerOf(call: Call, value: Value | undefined): Value {
  const one = placed(call, value)
  if (one.is === 'list') return methodIn(call, placed(call, one.items[0]), textOf(one.items[1]) ?? '__invoke')
  if (one.is === 'type') {
    const own = methodIn(call, one, '__invoke')
    // `Route::get('/cars', ShowCars::class)`, where that is a component of Livewire that fills a page
    return own.is === 'unknown' && isComponent(call.tracer, one.code, one.module) ? page : own
  }
  // `['uses' => 'UserController@show', 'as' => 'users.show']`
  if (one.is === 'object' && one.members.has('uses')) return handlerOf(call, one.members.get('uses'))
  if (one.is !== 'text') return one
  const [first = '', name] = one.text.split('@')
  if (name) return methodIn(call, controllerNamed(call, first), name)
  return methodIn(call, controllerNow.in(call.tracer), first)
}

/** `Auth\Users::class` in a file that is in no space itself may be meant within the space of its group. */
function placed(call: Call, value: Value | undefined): Value {
  const one = oneOf(value)
  const type = one.is === 'outside' && one.path === 'type' ? one.types?.[0]?.type : undefined
  if (type?.is !== 'named' || !type.name.includes('\\')) return one
  const found = oneOf(controllerNamed(call, type.name))
  const isMeant =
    found.is === 'type' && `${found.module.code.space}\\${found.code.name}`.endsWith(`\\${type.name}`)
  return isMeant ? found : one
}

/** `'Auth\Users'`, as controllers were named before version 8. */
function controllerNamed({ tracer, module }: Call, name: string): Value | undefined {
  const parts = name.split('\\')
  const short = parts.pop()!
  // Several may have the same name: the one in the space of its group is meant.
  const space = [spaceNow.in(tracer), ...parts].filter(Boolean).join('\\')
  const homes = [...tracer.program.defining('php', short)].sort(
    (one, other) => one.code.space.length - other.code.space.length,
  )
  const home = homes.find(({ code }) => code.space.endsWith(space)) ?? homes[0]
  return home?.types.get(short) ?? tracer.names.find(module, short, 'type')
}

/** A method of a new object of a class, its own or one that it inherits. */
export function methodIn(
  { tracer, module }: Pick<Call, 'tracer' | 'module'>,
  type: Value | undefined,
  name: string,
): Value {
  const one = oneOf(type)
  // `[$this, 'show']`, `[self::class, 'show']` within an object
  if (one.is === 'object' || one.is === 'instance') {
    const own = tracer.member(one, name, module)
    return own.is === 'function' ? own : unknown
  }
  if (one.is !== 'type') return unknown
  const made = { ...object([]), type: { type: named(one.code.name), module: one.module } }
  const found = tracer.member(made, name, one.module)
  if (found.is === 'outside') return fromTrait(tracer, found, made) ?? unknown
  return found.is === 'function' ? found : unknown
}

/** What was added by one call may still be changed by the next. */
interface Added {
  guards: string[]
  routes: Route[]
}
const addedBy = ({ self }: Call) => (self as Outside).data as Added

/** `->middleware('auth')` after a route, or after all of a resource */
const standingBefore =
  (said: (name: string) => string): Native =>
  (call) => {
    addedBy(call).guards.push(...middlewareIn(call.args).map(said))
    return call.self
  }

/** `Route::pattern('id', '[0-9]+')` holds for every variable of that name. */
const patterns = once((): Map<string, string> => new Map())

const notePattern = (tracer: Tracing, name: string | undefined, rule: Value | undefined): void => {
  const said = plainTextOf(rule)
  if (name && said) patterns(tracer).set(name, said)
}

const ruled = (tracer: Tracing, path: string): string =>
  path.replace(/\{(\w+)(?=\??\})/g, (whole, name: string) => {
    const rule = patterns(tracer).get(name)
    return rule ? `${whole}<${rule}>` : whole
  })

const addRoutes = (
  call: Call,
  methods: readonly string[],
  path: Value | undefined,
  said: Value | undefined,
): Value => {
  const around = aroundIn(call.self)
  // `['uses' => 'UserController@show', 'middleware' => 'auth']`
  const own = membersOf(said).get('middleware')
  const guards = [...around.guards, ...(own ? middlewareIn([own]) : [])]
  const handlers = [handlerOf(call, said)]
  const { module, line } = call
  const whole = ruled(call.tracer, joinPaths(around.prefix, pathIn(path)))
  const routes = methods.map((method): Route => {
    return { method, path: whole, module, line, handlers, read: (reading) => read(reading, guards) }
  })
  for (const one of routes) ownNames.set(one, plainTextOf(membersOf(said).get('as')) ?? '')
  routerNow(call).add(...routes.map((one) => ({ is: 'route' as const, route: one })))
  return outside('laravel.Route', { data: { guards, routes } satisfies Added })
}

const route =
  (method: string): Native =>
  (call) =>
    addRoutes(call, [method], call.args[0], call.args[1])

/** `->whereNumber('id')` says what may stand in the path. */
const where =
  (usual?: string): Native =>
  (call) => {
    const [first, second] = call.args
    const names = first?.is === 'list' ? listOfTexts(first) : [plainTextOf(first) ?? '']
    const rules =
      first?.is === 'object'
        ? [...first.members].map(([name, rule]) => [name, plainTextOf(rule)])
        : names.map((name) => [name, usual ?? plainTextOf(second)])
    for (const one of addedBy(call).routes) {
      for (const [name, rule] of rules)
        if (rule)
          one.path = one.path.replace(new RegExp(`\\{${name}(?:<[^}]*>)?(?=\\??\\})`), `{${name}<${rule}>`)
    }
    return call.self
  }

/** `docks.boats` is `docks/{dock}/boats`. */
function nested(path: string): string {
  const parts = path.split('.')
  return parts.map((part, at) => (at < parts.length - 1 ? `${part}/{${variableOf(part)}}` : part)).join('/')
}

const variableOf = (part: string) => singularOf(part.split('/').at(-1)!).replace(/-/g, '_')

/** The operations of a resource; that of an API has no forms. */
const resource =
  (hasForms: boolean): Native =>
  (call) => {
    const start = nested(pathIn(call.args[0]))
    const detail = `${start}/{${variableOf(start)}}`
    const forms: Action[] = [
      ['create', 'GET', `${start}/create`],
      ['edit', 'GET', `${detail}/edit`],
    ]
    const made = addActions(call, [
      ['index', 'GET', start],
      ['store', 'POST', start],
      ...(hasForms ? forms : []),
      ['show', 'GET', detail],
      ['update', 'PUT', detail],
      ['update', 'PATCH', detail],
      ['destroy', 'DELETE', detail],
    ])
    return renamed(made, membersOf(membersOf(call.args[2]).get('parameters')))
  }

/** `Route::resources(['users' => UserController::class])` */
const resources =
  (hasForms: boolean): Native =>
  (call) => {
    for (const [name, controller] of membersOf(call.args[0]))
      resource(hasForms)({ ...call, args: [{ is: 'text', text: name }, controller, call.args[1] ?? unknown] })
    return unknown
  }

/** There is one for everybody who asks, such as their profile; it may be made and deleted if an option says so. */
const singleton =
  (hasForms: boolean): Native =>
  (call) => {
    const path = nested(pathIn(call.args[0]))
    const added = addActions(call, [
      ['show', 'GET', path],
      ...(hasForms ? [['edit', 'GET', `${path}/edit`] satisfies Action] : []),
      ['update', 'PUT', path],
      ['update', 'PATCH', path],
    ])
    const make: Action[] = [
      ...(hasForms ? [['create', 'GET', `${path}/create`] satisfies Action] : []),
      ['store', 'POST', path],
    ]
    const remove: Action = ['destroy', 'DELETE', path]
    return { ...(added as Outside), path: 'laravel.Singleton', data: { call, make, remove } satisfies Single }
  }

interface Single {
  call: Call
  make: Action[]
  remove: Action
}
const also =
  (choose: (single: Single) => Action[]): Native =>
  ({ self }) => {
    const single = (self as Outside).data as Single
    addActions(single.call, choose(single))
    return self
  }

/** @param isWhole whether all of them are there, whatever the controller has */
function addActions(call: Call, all: readonly Action[], isWhole = false): Outside {
  const [, said, options] = call.args
  const name = plainTextOf(said)
  const controller = name ? controllerNamed(call, name) : placed(call, said)
  const only = listOfTexts(membersOf(options).get('only'))
  const except = new Set(listOfTexts(membersOf(options).get('except')))
  const made = all.map(([action, method, at]) => ({
    action,
    method,
    at,
    handler: methodIn(call, controller, action),
  }))
  const chosen = { only, except }
  const router = Routers.of(call.tracer).make(style)
  const mayInherit = isWhole || buildsOnPackage(call.tracer, oneOf(controller))
  const own = membersOf(options).get('middleware')
  const guards = [...aroundIn(call.self).guards, ...(own ? middlewareIn([own]) : [])]
  for (const { action, method, at, handler } of made) {
    if (handler.is !== 'function' && !mayInherit) continue
    router.add({
      is: 'route',
      route: {
        method,
        path: joinPaths(aroundIn(call.self).prefix, at),
        module: call.module,
        line: call.line,
        handlers: [handler],
        read: (reading) => read(reading, guards),
      },
    })
    actionOf.set(router.entries.at(-1)!, action)
  }
  keep(router, chosen)
  routerNow(call).add({ is: 'router', path: '', router })
  return outside('laravel.Resource', { data: { router, chosen, guards } })
}

/** `class Posts extends Orders\\Http\\ListController`: what a controller of a package can do stands elsewhere. */
function buildsOnPackage(tracer: Tracing, type: Value): boolean {
  if (type.is !== 'type') return false
  const { code, module } = type
  return code.bases.some((base) => {
    const meaning = tracer.meanings.of({ type: base, module })
    if (meaning.is === 'defined')
      return meaning.code !== code && buildsOnPackage(tracer, { ...type, ...meaning, is: 'type' })
    const name = base.is === 'named' ? base.name : ''
    const from = module.code.imports.find(({ local }) => local === name)
    return from?.imported.endsWith('Controller') === true && !/^Illuminate\b/.test(from.from)
  })
}

interface Chosen {
  only: string[]
  except: ReadonlySet<string>
}
const actionOf = new WeakMap<object, string>()

function keep(router: Router, { only, except }: Chosen): void {
  const kept = router.entries.filter((entry) => {
    const action = actionOf.get(entry) ?? ''
    return (only.length === 0 || only.includes(action)) && !except.has(action)
  })
  router.entries.splice(0, router.entries.length, ...kept)
}

/** One that is found by its own number needs none of what it belongs to. */
const shallow: Native = ({ self }) => {
  const { router } = (self as Outside).data as { router: Router }
  for (const entry of router.entries) {
    if (entry.is !== 'route' || !/\}$/.test(entry.route.path)) continue
    entry.route.path = entry.route.path.replace(/[^/]+\/\{[^}]+\}\/(?=[^/]+\/\{[^}]+\}$)/, '')
  }
  return self
}

/** `->parameters(['users' => 'person'])` */
function renamed(self: Value | undefined, names: ReadonlyMap<string, Value>): Value | undefined {
  const { router } = (self as Outside).data as { router: Router }
  for (const [name, value] of names) {
    const own = plainTextOf(value)
    for (const entry of router.entries) {
      if (entry.is === 'route' && own)
        entry.route.path = `/${entry.route.path}`.replace(
          `/${name}/{${variableOf(name)}}`,
          `/${name}/{${own}}`,
        )
    }
  }
  return self
}

const choose =
  (how: 'only' | 'except'): Native =>
  ({ self, args }) => {
    const { router } = (self as Outside).data as { router: Router }
    const names = args.flatMap((one) => (one.is === 'list' ? listOfTexts(one) : (plainTextOf(one) ?? [])))
    keep(router, how === 'only' ? { only: names, except: new Set() } : { only: [], except: new Set(names) })
    return self
  }

const verbs = ['get', 'post', 'put', 'patch', 'delete', 'options']
const groupCalls: Record<string, Native> = {
  ...Object.fromEntries(verbs.map((name) => [name, route(name.toUpperCase())])),
  any: route('*'),
  ...each('match addRoute', ((call) => {
    const [said] = call.args
    const methods = said?.is === 'list' ? listOfTexts(said) : [plainTextOf(said) ?? '*']
    return addRoutes(
      call,
      methods.map((one) => one.toUpperCase()),
      call.args[1],
      call.args[2],
    )
  }) as Native),
  apiResource: resource(false),
  resource: resource(true),
  apiResources: resources(false),
  resources: (call) =>
    call.args[0]?.is === 'function' ? group(call, outside('laravel.Server')) : resources(true)(call),
  singleton: singleton(true),
  apiSingleton: singleton(false),
  group: (call) => group(call),
  prefix: gather(({ prefix }, { args }) => ({ prefix: joinPaths(prefix, pathIn(args[0])) })),
  middleware: gather(({ guards }, { args }) => ({ guards: [...guards, ...middlewareIn(args)] })),
  withoutMiddleware: gather(({ guards }, { args }) => ({
    guards: [...guards, ...middlewareIn(args).map(without)],
  })),
  controller: gather((_, { args }) => (args[0] ? { controller: args[0] } : {})),
  namespace: gather(({ space }, { args }) => {
    const own = plainTextOf(args[0])?.replace(/^\\/, '')
    return own ? { space: space ? `${space}\\${own}` : own } : {}
  }),
  can: gather(({ guards }) => ({ guards: [...guards, 'can:'] })),
  pattern: ({ tracer, args: [name, rule], self }) => {
    notePattern(tracer, plainTextOf(name), rule)
    return self
  },
  bind: ({ tracer, args: [name, finder], self }) => {
    const variable = plainTextOf(name)
    if (variable && finder?.is === 'function') finders(tracer).set(variable, finder)
    return self
  },
  ...each(
    'name domain scopeBindings withoutScopedBindings missing as where whereNumber whereAlpha whereAlphaNumeric whereUuid whereUlid whereIn',
    gather(() => ({})),
  ),
  ...each('view inertia livewire', ((call) => addRoutes(call, ['GET'], call.args[0], page)) as Native),
  redirect: (call) => addRoutes(call, ['GET'], call.args[0], redirect(statusOf(call.args[2]))),
  permanentRedirect: (call) => addRoutes(call, ['GET'], call.args[0], redirect('301')),
}

/** What files of routes call. */
export const routeCalls: Record<string, Native> = {
  // `RoutePath::for('login', '/login')` is that path, unless the settings say another.
  'RoutePath.for': ({ args }) => args[1],
  // A provider for routes hands on what it doesn't know itself: `$this->middleware('web')->group(…)`.
  ...methodsOf(
    ['Route', 'laravel.Around', 'router', 'Router', 'Registrar', 'RouteServiceProvider'],
    groupCalls,
  ),
  'Route.macro': ({ tracer, args }) => {
    const name = plainTextOf(args[0])
    for (const owner of ['Route', 'laravel.Around', 'router'])
      if (name && args[1]) tracer.added.set(`${owner}.${name}`, args[1])
    return unknown
  },
  ...packageCalls((call, method, path, handler) =>
    addRoutes({ ...call, self: undefined }, [method], path, handler),
  ),
  'Route.crud': crud(
    (call, method, path, answering) => addRoutes({ ...call, self: undefined }, [method], path, answering),
    controllerNamed,
  ),
  ...jsonApiCalls((call, actions) => addActions(call, actions, true), variableOf),
  'any.withRouting': withRouting,
  ...middlewareCalls,
  ...forgeryCalls,
  ...signInCalls,
  'any.loadRoutesFrom': (call) => group({ ...call, self: undefined }),
  ...methodsOf(['laravel.Route'], {
    middleware: standingBefore((name) => name),
    where: where(),
    whereNumber: where('[0-9]+'),
    whereUuid: where('uuid'),
    can: (call) => {
      addedBy(call).guards.push('can:')
      return call.self
    },
    withoutMiddleware: standingBefore(without),
    // `Route::get('cars')->uses('CarController@index')`
    uses: (call) => {
      for (const one of addedBy(call).routes) one.handlers = [handlerOf(call, call.args[0])]
      return call.self
    },
    name: (call) => {
      for (const one of addedBy(call).routes) ownNames.set(one, plainTextOf(call.args[0]) ?? '')
      return call.self
    },
    whereAlpha: where('[a-zA-Z]+'),
    whereAlphaNumeric: where('[a-zA-Z0-9]+'),
    whereIn: (call) => where(listOfTexts(call.args[1]).join('|'))(call),
  }),
  'Volt.route': (call) => addRoutes({ ...call, self: undefined }, ['GET'], call.args[0], unknown),
  'laravel.Singleton.creatable': also(({ make, remove }) => [...make, remove]),
  'laravel.Singleton.destroyable': also(({ remove }) => [remove]),
  'laravel.Resource.shallow': shallow,
  'laravel.Resource.only': choose('only'),
  'laravel.Resource.except': choose('except'),
  'laravel.Resource.readOnly': ({ self }) => {
    keep(((self as Outside).data as { router: Router }).router, {
      only: ['index', 'show', 'related'],
      except: new Set(),
    })
    return self
  },
  'laravel.Resource.parameters': ({ self, args }) => renamed(self, membersOf(args[0])),
  'laravel.Resource.middleware': standingBefore((name) => name),
  'laravel.Resource.withoutMiddleware': standingBefore(without),
  ...each('laravel.Resource.names laravel.Resource.scoped', ({ self }: Call) => self),
}
