/*
 * Follows the calls in Laravel's route files and turns them into entries of routers. Calls before
 * `group` gather prefix, guards and controller in a `laravel.Around` value; `group` hangs a new
 * router into the current one, runs its body and closes it again, so that inner calls land there
 * by way of `routerNow`. The stack of routers, the namespace and the controller in force are
 * shared in `tracer.found`, and are put back after a group. Routes and resources return values
 * that still point to what was added, so that chained calls can change it.
 */
import { named } from '../code'
import { type Call, methodsOf, type Native, type Tracing } from '../program/natives'
import type { Program } from '../program/program'
import {
  hasHole,
  hole,
  holes,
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
} from '../program/values'
import { each } from '../types/basics'
import { read, without } from './laravel-handlers'
import { listOfTexts } from './laravel-rules'
import { braces } from './path-styles'
import { joinPaths, type Route, type Router, Routers } from './routes'

export const style = braces()

/** What `Route::prefix('api')->middleware('auth')` has gathered for the group that follows. */
interface Around {
  prefix: string
  guards: string[]
  controller?: Value
}

/** Where routes go just now: groups stand in each other. */
const routerNow = ({ tracer, module }: Pick<Call, 'tracer' | 'module'>): Router => {
  const stack = tracer.found.get('laravel') as Router[] | undefined
  // Outside of all groups the stack is missing or empty, and the router of the file itself takes
  // the route.
  return stack?.at(-1) ?? rootOf(tracer, module)
}

/** The files of routes are loaded by the framework, each below a path of its own. */
function rootOf(tracer: Tracing, module: Module): Router {
  // The router is kept by path, so the place of a file is worked out once, however many routes it
  // has.
  const key = `laravel ${module.path}`
  const known = tracer.found.get(key) as Router | undefined
  if (known) return known
  const router = Routers.of(tracer).make(style, true)
  const { prefix, guards, space } = placeFor(tracer, module.path)
  if (space) tracer.found.set(`laravel namespace ${module.path}`, space)
  router.prefix = prefix
  if (guards.length > 0) router.add({ is: 'guards', guards: guards.map(guardNamed) })
  tracer.found.set(key, router)
  return router
}

/**
 * Stands among the names of guards for one that is there, or may be, but cannot be read.
 * `guardNamed` makes it `unknown` instead of a guard with that name.
 */
const nobodyKnows = '?'
const guardNamed = (name: string) =>
  name === nobodyKnows ? unknown : outside('laravel.guard', { data: name })

/** What stands around a whole file of routes. */
interface Place {
  prefix: string
  guards: string[]
  /** Where the names of its controllers begin. */
  space?: string | undefined
}

/** `withRouting(apiPrefix: 'v1')` in bootstrap/app.php; before version 11, a provider loads each file of routes. */
function placeFor({ program }: Tracing, file: string): Place {
  const name = /(?:^|\/)(routes\/.*\.php)$/.exec(file)?.[1]
  if (!name) return { prefix: '', guards: [] }
  const text = providerOf(program)
  // Finds the file where the provider loads it, as in `base_path('routes/api.php')`. The dots are
  // escaped so that they match nothing but dots.
  const at = text.search(new RegExp(`['"/]${name.replaceAll('.', '\\.')}['"]`))
  if (at >= 0) {
    // `Route::group(['prefix' => 'api', 'middleware' => 'auth:api'], …)`, or the same said by methods.
    const loading = [...groupsAround(text, at), text.slice(Math.max(text.lastIndexOf('Route::', at), 0), at)]
    // Takes what follows a word in each stretch, the outermost first: `prefix('api')` and
    // `'prefix' => 'api'` both yield `'api'`, still in its quotes, which the readers below need. A
    // stretch without the word yields an empty text.
    const said = (word: string) =>
      loading.map((one) => {
        const value = new RegExp(`\\b${word}(?:\\(|['"]\\s*=>)\\s*(\\[[^\\]]*\\]|[^,;)]*\\)?)`).exec(one)
        return withConfig(program, value?.[1] ?? '')
      })
    const prefix = said('prefix').reduce((whole, own) => joinPaths(whole, joined(own)), '')
    const guards = said('middleware').flatMap(textsIn)
    // The innermost namespace is the one that counts, and it is not joined to the outer ones.
    // Backslashes doubled in the source become single and a leading one goes, so `'\\App\\Http'`
    // ends as `App\Http`.
    const space = said('namespace').flatMap(textsIn).at(-1)?.replace(/\\+/g, '\\').replace(/^\\/, '')
    return { prefix, guards: guards.map((one) => (hasHole(one) ? nobodyKnows : one)), space }
  }
  // Whoever loads any other file says what stands before it.
  if (!/^routes\/(?:api|web|console|channels)\.php$/.test(name)) return { prefix: '', guards: [nobodyKnows] }
  if (name !== 'routes/api.php') return { prefix: '', guards: [] }
  const start = program.paths.find((path) => /(?:^|\/)bootstrap\/app\.php$/.test(path))
  const settings = start ? program.excerpt(start, 1, 200) : ''
  // `apiPrefix: ''` is kept as an empty prefix; `api` is used when none is written there.
  return { prefix: /apiPrefix:\s*['"]([^'"]*)['"]/.exec(settings)?.[1] ?? 'api', guards: ['api'] }
}

/** The provider that loads files of routes, whatever its name is, and whatever it calls `Route`. */
function providerOf(program: Program): string {
  const usual = program.paths.find((path) => path.endsWith('RouteServiceProvider.php'))
  const path = usual ?? program.paths.find((one) => isRouteProvider(program, one))
  // Lines that are commented out are removed first, or a route file that is no longer loaded there
  // would still be found.
  const text = path ? program.excerpt(path, 1, 1000).replace(/^\s*\/\/.*$/gm, '') : ''
  const alias = /^use\s+Illuminate\\Support\\Facades\\Route\s+as\s+(\w+)/m.exec(text)?.[1]
  return alias ? text.replaceAll(`${alias}::`, 'Route::') : text
}

const isRouteProvider = (program: Program, path: string): boolean =>
  /(?:^|\/)Providers\/[^/]+\.php$/.test(path) &&
  /^use\s+Illuminate\\[\w\\]+\\RouteServiceProvider\b/m.test(program.excerpt(path, 1, 50))

/** `config('api.prefix')` is what config/api.php says, unless the environment says another. */
const withConfig = (program: Program, said: string): string =>
  said.replace(/\bconfig\(\s*['"](\w+)\.(\w+)['"][^)]*\)?/g, (_, file: string, name: string) => {
    const path = program.paths.find((one) => one.endsWith(`config/${file}.php`))
    const text = path ? program.excerpt(path, 1, 1000) : ''
    // Both `'prefix' => 'api'` and `'prefix' => env('API_PREFIX', 'api')` give `api`. The answer
    // goes back in quotes, because `joined` would take a bare word for something it cannot read
    // and make a hole of it.
    const usual = new RegExp(
      `^\\s*['"]${name}['"]\\s*=>\\s*(?:[^\\n]*\\benv\\([^,\\n]*,\\s*)?['"]([^'"]*)['"]`,
      'm',
    )
    return `'${usual.exec(text)?.[1] ?? hole(name)}'`
  })

/** The text of `'api/' . $version`, with a hole for what nobody can read here. */
const joined = (said: string): string =>
  Array.from(said.matchAll(/['"]([^'"]*)['"]|\$?[a-z_][\w:>()-]*/gi), ([all, text]) =>
    text === undefined ? hole(/\w+(?=\W*$)/.exec(all)?.[0] ?? 'prefix') : text,
  ).join('')

/** What begins the groups that a place stands in, the outermost first: `Route::middleware('api')->group(function () {`. */
function groupsAround(text: string, at: number): string[] {
  const groups: string[] = []
  // Walks backwards and counts braces. A `}` begins a block that ended before the place, and its
  // `{` brings the depth back down; a `{` met at depth 0 therefore encloses the place.
  for (let [place, depth] = [at, 0]; place >= 0; place--) {
    if (text[place] === '}') depth++
    else if (text[place] === '{' && depth > 0) depth--
    else if (text[place] === '{') {
      const start = text.lastIndexOf('Route::', place)
      const words = start < 0 ? '' : text.slice(start, place)
      // Braces of classes, methods and conditions enclose the place as well, but just those that
      // open the function given to `group` are kept. Walking outwards and adding in front puts the
      // outermost first.
      if (/group\(\s*(?:static\s+)?function[^{;]*$/.test(words)) groups.unshift(words)
    }
  }
  return groups
}

const textsIn = (text: string): string[] => Array.from(text.matchAll(/['"]([^'"]*)['"]/g), ([, one]) => one!)

const aroundIn = (value: Value | undefined): Around => {
  const one = oneOf(value) as Outside
  // A call straight on `Route` has gathered nothing yet and starts from empty.
  return one.path === 'laravel.Around' ? (one.data as Around) : { prefix: '', guards: [] }
}

const gather =
  (change: (around: Around, call: Call) => Partial<Around>): Native =>
  (call) => {
    const around = aroundIn(call.self)
    // A new value is made and the old one left alone, so that two chains that begin with the same
    // `Around` do not gather each other's guards.
    return outside('laravel.Around', { data: { ...around, ...change(around, call) } })
  }

/** `['auth:' . Guard::API->value, Banned::class]`: of a name that nobody can read as a whole, its beginning. */
const middlewareIn = (args: readonly Value[]): string[] =>
  args.flatMap((one) => {
    if (one.is === 'list') return middlewareIn(one.items)
    if (one.is === 'type') return one.code.name
    if (one.is === 'outside' && !one.path.endsWith('()')) return one.path
    const said = textOf(one)
    // A value that is no text adds nothing. A text keeps its readable part, and one made of holes
    // alone still counts as a guard that nobody knows.
    return said === undefined ? [] : said.replace(holes, '') || nobodyKnows
  })

const group: Native = (call) => {
  const { tracer, args, module } = call
  const around = aroundIn(call.self)
  // Before version 8, what is around stood in an array.
  const said = args.length > 1 ? membersOf(args[0]) : new Map<string, Value>()
  const router = Routers.of(tracer).make(style)
  const guards = [...around.guards, ...middlewareIn([said.get('middleware') ?? unknown])]
  router.add({ is: 'guards', guards: guards.map(guardNamed) })
  // This has to come before the push below: afterwards `routerNow` would return the new router,
  // which would then be hung into itself.
  routerNow(call).add({ is: 'router', path: joinPaths(around.prefix, pathIn(said.get('prefix'))), router })
  const stack = (tracer.found.get('laravel') as Router[] | undefined) ?? []
  tracer.found.set('laravel', stack)
  stack.push(router)
  const before = tracer.found.get('laravel controller')
  const space = tracer.found.get('laravel namespace') as string | undefined
  const inner = plainTextOf(said.get('namespace'))
  // Namespaces of nested groups add up: `Admin` inside `Shop` becomes `Shop\Admin`.
  if (inner) tracer.found.set('laravel namespace', space ? `${space}\\${inner}` : inner)
  if (around.controller) tracer.found.set('laravel controller', around.controller)
  const fill = args.at(-1) ?? unknown
  // The body runs while the new router is on top of the stack. Anything but a function is taken
  // for the path of a file and loaded as by `require`, so the routes of that file land in this
  // group too.
  if (fill.is === 'function') tracer.call(fill, [], module)
  else tracer.invoke(outside('require'), { ...call, args: [fill] })
  // Without putting these back, routes after the group would still be looked up in its controller
  // and its namespace.
  tracer.found.set('laravel controller', before)
  tracer.found.set('laravel namespace', space)
  stack.pop()
  return unknown
}

/** `[UserController::class, 'show']`, `'UserController@show'`, a class that can be called, a function. */
function handlerOf(call: Call, value: Value | undefined): Value {
  const one = oneOf(value)
  if (one.is === 'list') return methodIn(call, one.items[0], textOf(one.items[1]) ?? '__invoke')
  if (one.is === 'type') return methodIn(call, one, '__invoke')
  // `['uses' => 'UserController@show', 'as' => 'users.show']`
  if (one.is === 'object' && one.members.has('uses')) return handlerOf(call, one.members.get('uses'))
  if (one.is !== 'text') return one
  // `UserController@show` names class and method. A text without `@`, such as `show`, is a method
  // of the controller that the group around it has set.
  const [first = '', name] = one.text.split('@')
  if (name) return methodIn(call, controllerNamed(call, first), name)
  return methodIn(call, call.tracer.found.get('laravel controller') as Value | undefined, first)
}

/** `'Auth\Users'`, as controllers were named before version 8. */
function controllerNamed({ tracer, module }: Call, name: string): Value | undefined {
  const parts = name.split('\\')
  const short = parts.pop()!
  // Several may have the same name: the one in the space of its file and its group is meant.
  const around = [tracer.found.get(`laravel namespace ${module.path}`), tracer.found.get('laravel namespace')]
  // The namespaces of the file and the group and the leading parts of the name form one ending:
  // `Auth\Users` in a group `Admin` is sought in a space that ends with `Admin\Auth`.
  const space = [...around, ...parts].filter(Boolean).join('\\')
  const homes = [...tracer.program.defining('php', short)].sort(
    (one, other) => one.code.space.length - other.code.space.length,
  )
  // If no space ends that way, the class with the shortest one is taken, thanks to the sorting
  // above.
  const home = homes.find(({ code }) => code.space.endsWith(space)) ?? homes[0]
  return home?.types.get(short) ?? tracer.names.find(module, short, 'type')
}

/** A method of a new object of a class, its own or one that it inherits. */
export function methodIn({ tracer }: Pick<Call, 'tracer'>, type: Value | undefined, name: string): Value {
  const one = oneOf(type)
  if (one.is !== 'type') return unknown
  // An empty object that carries the type is enough to look up a member; no constructor has to be
  // followed for it.
  const made: Value = { ...object([]), type: { type: named(one.code.name), module: one.module } }
  const found = tracer.member(made, name, one.module)
  return found.is === 'function' ? found : unknown
}

/** What was added by one call may still be changed by the next. */
interface Added {
  guards: string[]
  routes: Route[]
}
/**
 * The cast holds because this is used by calls on `laravel.Route`, whose data `addRoutes` has
 * made.
 */
const addedBy = ({ self }: Call) => (self as Outside).data as Added

const addRoutes = (
  call: Call,
  methods: readonly string[],
  path: Value | undefined,
  said: Value | undefined,
): Value => {
  const around = aroundIn(call.self)
  // A copy, because `->middleware()` on the route pushes into this array and must not change what
  // the group shares. The reader below keeps the same array, so guards pushed after the route was
  // added still count when it is read.
  const guards = [...around.guards]
  const handlers = [handlerOf(call, said)]
  const { module, line } = call
  const routes = methods.map((method): Route => {
    const whole = joinPaths(around.prefix, pathIn(path))
    return { method, path: whole, module, line, handlers, read: (reading) => read(reading, guards) }
  })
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
    // Three forms are taken: an array of names with one rule, a single name with its rule, and an
    // array that gives each name a rule of its own.
    const names = first?.is === 'list' ? listOfTexts(first) : [plainTextOf(first) ?? '']
    const rules =
      first?.is === 'object'
        ? [...first.members].map(([name, rule]) => [name, plainTextOf(rule)])
        : names.map((name) => [name, usual ?? plainTextOf(second)])
    for (const one of addedBy(call).routes) {
      // With the rule `[0-9]+` for `id`, `{id?}` becomes `{id<[0-9]+>?}`. The look ahead keeps
      // `{idea}` from matching, and also a name that already has a rule, so the first rule stays.
      for (const [name, rule] of rules)
        if (rule) one.path = one.path.replace(new RegExp(`\\{${name}(?=\\??\\})`), `{${name}<${rule}>`)
    }
    return call.self
  }

/** What an action of a controller answers: its name, its method and its path. */
type Action = [action: string, method: string, path: string]

/** The operations of a resource; that of an API has no forms. */
const resource =
  (hasForms: boolean): Native =>
  (call) => {
    const path = pathIn(call.args[0])
    // Dots nest resources: `photos.comments` gives the start `photos/{photo}/comments` and the
    // detail `photos/{photo}/comments/{comment}`.
    const parts = path.split('.')
    const one = (part: string) => `{${singular(part).replace(/-/g, '_')}}`
    const start = parts
      .map((part, index) => (index < parts.length - 1 ? `${part}/${one(part)}` : part))
      .join('/')
    // The last part may hold slashes, and just its last piece names the parameter:
    // `admin/blog-posts` leads to `{blog_post}`.
    const detail = `${start}/${one(parts.at(-1)!.split('/').at(-1)!)}`
    const forms: Action[] = [
      ['create', 'GET', `${start}/create`],
      ['edit', 'GET', `${detail}/edit`],
    ]
    return addActions(call, [
      ['index', 'GET', start],
      ['store', 'POST', start],
      ...(hasForms ? forms : []),
      ['show', 'GET', detail],
      ['update', 'PUT', detail],
      ['update', 'PATCH', detail],
      ['destroy', 'DELETE', detail],
    ])
  }

/** `Route::resources(['users' => UserController::class])` */
const resources =
  (hasForms: boolean): Native =>
  (call) => {
    for (const [name, controller] of membersOf(call.args[0]))
      resource(hasForms)({ ...call, args: [{ is: 'text', text: name }, controller] })
    return unknown
  }

/** There is one for everybody who asks, such as their profile. */
const singleton: Native = (call) => {
  const path = pathIn(call.args[0])
  return addActions(call, [
    ['show', 'GET', path],
    ['update', 'PUT', path],
    ['update', 'PATCH', path],
  ])
}

function addActions(call: Call, all: readonly Action[]): Value {
  const [, said, options] = call.args
  const name = plainTextOf(said)
  const controller = name ? controllerNamed(call, name) : said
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
  for (const { action, method, at, handler } of made) {
    // An action that the controller does not define adds no route, and neither does a controller
    // that cannot be found.
    if (handler.is !== 'function') continue
    const guards = aroundIn(call.self).guards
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
    // The name of the action is kept beside the entry, because a later `->only('index')` asks for
    // it and the route itself does not carry it.
    actionOf.set(router.entries.at(-1)!, action)
  }
  keep(router, chosen)
  // The prefix is already part of each route, so the path here stays empty. A router of its own
  // lets `only`, `except` and `shallow` change this resource without touching its neighbours.
  routerNow(call).add({ is: 'router', path: '', router })
  return outside('laravel.Resource', { data: { router, chosen } })
}

interface Chosen {
  only: string[]
  except: ReadonlySet<string>
}
const actionOf = new WeakMap<object, string>()

function keep(router: Router, { only, except }: Chosen): void {
  const kept = router.entries.filter((entry) => {
    const action = actionOf.get(entry) ?? ''
    // An empty `only` sets no limit, while `except` is applied in either case.
    return (only.length === 0 || only.includes(action)) && !except.has(action)
  })
  // The entries are exchanged in place, because the router may already hang in another one that
  // must see the change.
  router.entries.splice(0, router.entries.length, ...kept)
}

/** One that is found by its own number needs none of what it belongs to. */
const shallow: Native = ({ self }) => {
  const { router } = (self as Outside).data as { router: Router }
  for (const entry of router.entries) {
    if (entry.is !== 'route' || !/\}$/.test(entry.route.path)) continue
    // `photos/{photo}/comments/{comment}` becomes `comments/{comment}`. The list at
    // `photos/{photo}/comments` was skipped above, since it still needs its photo.
    entry.route.path = entry.route.path.replace(/[^/]+\/\{[^}]+\}\/(?=[^/]+\/\{[^}]+\}$)/, '')
  }
  return self
}

const choose =
  (how: 'only' | 'except'): Native =>
  ({ self, args }) => {
    const { router } = (self as Outside).data as { router: Router }
    const names = args.flatMap((one) => (one.is === 'list' ? listOfTexts(one) : (plainTextOf(one) ?? [])))
    // This thins out what is left, so an action dropped by an earlier choice does not come back.
    keep(router, how === 'only' ? { only: names, except: new Set() } : { only: [], except: new Set(names) })
    return self
  }

/**
 * The order of the cases matters: `categories` gives `category`, and `boxes` gives `box` before
 * the last case could make it `boxe`.
 */
const singular = (word: string): string =>
  word.endsWith('ies')
    ? `${word.slice(0, -3)}y`
    : /(?:ss|x|ch|sh)es$/.test(word)
      ? word.slice(0, -2)
      : word.replace(/s$/, '')

const verbs = ['get', 'post', 'put', 'patch', 'delete', 'options']
/**
 * These serve both `Route` and what has been gathered, so `Route::get()` and
 * `Route::prefix()->get()` run the same code. Names that change nothing here still return an
 * `Around`, or the chain would lose its prefix and guards.
 */
const groupCalls: Record<string, Native> = {
  ...Object.fromEntries(verbs.map((name) => [name, route(name.toUpperCase())])),
  any: route('*'),
  match: (call) => {
    const methods = listOfTexts(call.args[0]).map((one) => one.toUpperCase())
    return addRoutes(call, methods, call.args[1], call.args[2])
  },
  apiResource: resource(false),
  resource: resource(true),
  apiResources: resources(false),
  resources: resources(true),
  ...each('singleton apiSingleton', singleton),
  group,
  prefix: gather(({ prefix }, { args }) => ({ prefix: joinPaths(prefix, pathIn(args[0])) })),
  middleware: gather(({ guards }, { args }) => ({ guards: [...guards, ...middlewareIn(args)] })),
  controller: gather((_, { args }) => (args[0] ? { controller: args[0] } : {})),
  ...each(
    'name domain withoutMiddleware scopeBindings as namespace',
    gather(() => ({})),
  ),
}

/** What files of routes call. */
export const routeCalls: Record<string, Native> = {
  // `RoutePath::for('login', '/login')` is that path, unless the settings say another.
  'RoutePath.for': ({ args }) => args[1],
  ...methodsOf(['Route', 'laravel.Around'], groupCalls),
  ...methodsOf(['laravel.Route'], {
    middleware: (call) => {
      addedBy(call).guards.push(...middlewareIn(call.args))
      return call.self
    },
    where: where(),
    whereNumber: where('[0-9]+'),
    whereUuid: where('uuid'),
    withoutMiddleware: (call) => {
      // Nothing is taken out of the array: the guards of an enclosing group stand on its router
      // and not here. The names are therefore pushed as well, in the form that `without` gives
      // them.
      addedBy(call).guards.push(...middlewareIn(call.args).map(without))
      return call.self
    },
    ...each('name whereAlpha whereAlphaNumeric whereIn', ({ self }: Call) => self),
  }),
  'laravel.Resource.shallow': shallow,
  'laravel.Resource.only': choose('only'),
  'laravel.Resource.except': choose('except'),
  ...each(
    'laravel.Resource.middleware laravel.Resource.names laravel.Resource.parameters laravel.Resource.scoped',
    ({ self }: Call) => self,
  ),
}
