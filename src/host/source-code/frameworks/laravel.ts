/*
 * Turns calls on `Route` into routes and, for a given route, works out from its handler what it
 * takes and answers. Calls such as `prefix` and `middleware` pass an `Around` value along the
 * chain, and the routes, resources and groups that end the chain take their prefix and guards from
 * it. Routes land in the router of the innermost open group, or else in one kept for each file.
 * What calls share (open groups, the group's controller, routers of files, the kernel's text)
 * stands in `tracer.found` under keys that begin with `laravel`. A route holds a closure over
 * `read`, which notes its guards, traces the handler with made-up arguments and records the
 * replies. During that tracing the request and response calls at the end of this module write to
 * `tracer.contract` or hand back `laravel.Response` values for `answerLaravel`.
 */
import type { JsonObject } from '../../../base/record'
import type { TypeCode } from '../code'
import { foldersAbove, within } from '../program/links/paths'
import { type Call, methodsOf, type Native, type Tracing } from '../program/natives'
import { checked } from '../program/shape'
import {
  allOf,
  constant,
  type Module,
  membersOf,
  type Outside,
  oneOf,
  outside,
  pathIn,
  plainTextOf,
  shaped,
  text,
  textOf,
  unknown,
  type Value,
} from '../program/values'
import { binary, each, format } from '../types/basics'
import { answerWith } from './answered-value'
import type { Framework } from './framework'
import { laravelData, schemasOf, wrapped } from './laravel-data'
import { listOfTexts, schemaOfRules } from './laravel-rules'
import { methodOf } from './marks'
import { braces } from './path-styles'
import { joinPaths, type Reading, type Route, type Router, Routers } from './routes'
import { replyToErrors } from './script-handlers'
import { statusOf } from './status'

const style = braces()

/** What `Route::prefix('api')->middleware('auth')` has gathered for the group that follows. */
interface Around {
  prefix: string
  guards: string[]
  controller?: Value
}

/** Where routes go just now: groups stand in each other. */
const routerNow = ({ tracer, module }: Pick<Call, 'tracer' | 'module'>): Router => {
  // The last router on the stack is the innermost open group. Once `group` has popped them all,
  // the stack is empty and routes go to the router of their file again.
  const stack = tracer.found.get('laravel') as Router[] | undefined
  return stack?.at(-1) ?? rootOf(tracer, module)
}

/** The files of routes are loaded by the framework, each below a path of its own. */
function rootOf(tracer: Tracing, module: Module): Router {
  // Keyed by path, so all calls in one file share one router, and its prefix and guards are worked
  // out only once.
  const key = `laravel ${module.path}`
  const known = tracer.found.get(key) as Router | undefined
  if (known) return known
  const router = Routers.of(tracer).make(style, true)
  const { prefix, guards } = placeFor(tracer, module.path)
  router.prefix = prefix
  if (guards.length > 0) router.add({ is: 'guards', guards: guards.map(guardNamed) })
  tracer.found.set(key, router)
  return router
}

/**
 * The name travels as plain string data, which is what `read` looks for when it collects names
 * from the guards around a route.
 */
const guardNamed = (name: string) => outside('laravel.guard', { data: name })

/** `withRouting(apiPrefix: 'v1')` in bootstrap/app.php; before version 11, a provider loads each file of routes. */
function placeFor({ program }: Tracing, file: string): { prefix: string; guards: string[] } {
  // Cuts the path down to how a provider would write it: `shop/routes/api.php` gives
  // `routes/api.php`. A file outside a `routes` folder gets no prefix and no guards.
  const name = /(?:^|\/)(routes\/.*\.php)$/.exec(file)?.[1]
  if (!name) return { prefix: '', guards: [] }
  const provider = program.paths.find((path) => path.endsWith('RouteServiceProvider.php'))
  const text = provider ? program.excerpt(provider, 1, 1000) : ''
  // The name must follow a quote or slash and end at a quote, so `base_path('routes/api.php')` is
  // found but `routes/api.php.bak` is not. Its dots are escaped to match only dots.
  const at = text.search(new RegExp(`['"/]${name.replaceAll('.', '\\.')}['"]`))
  if (at >= 0) {
    // `Route::group(['prefix' => 'api', 'middleware' => 'auth:api'], …)`, or the same said by methods.
    const loading = text.slice(Math.max(text.lastIndexOf('Route::', at), 0), at)
    // Takes the quoted text or bracketed list after the word, in either style: `prefix('api')` and
    // `'prefix' => 'api'` both give `'api'` with its quotes, which `textsIn` then removes. With no
    // match it gives an empty text and so an empty list.
    const said = (word: string) =>
      new RegExp(`\\b${word}(?:\\(|['"]\\s*=>)\\s*(\\[[^\\]]*\\]|['"][^'"]*['"])`).exec(loading)?.[1] ?? ''
    const [prefix = ''] = textsIn(said('prefix'))
    return { prefix, guards: textsIn(said('middleware')) }
  }
  // Without a mention in a provider, only `routes/api.php` has a place of its own; other files of
  // routes stand at the root with no guards.
  if (name !== 'routes/api.php') return { prefix: '', guards: [] }
  const start = program.paths.find((path) => /(?:^|\/)bootstrap\/app\.php$/.test(path))
  const settings = start ? program.excerpt(start, 1, 200) : ''
  // `??` falls back to `api` only when no `apiPrefix` is written, so `apiPrefix: ''` does put the
  // routes at the root.
  return { prefix: /apiPrefix:\s*['"]([^'"]*)['"]/.exec(settings)?.[1] ?? 'api', guards: ['api'] }
}

/**
 * `['web', 'auth:api']` gives `web` and `auth:api`; a single quoted text gives a list of one.
 */
const textsIn = (text: string): string[] => Array.from(text.matchAll(/['"]([^'"]*)['"]/g), ([, one]) => one!)

/** A name may stand for several guards: `'api' => [ApiAuthenticate::class, …]` in the program's kernel. */
function guardsBehind({ program, found }: Tracing, name: string): string {
  // The kernel's text is kept after the first look, even when it is empty, so a program without a
  // kernel is not searched again for each guard.
  const known = found.get('laravel kernel') as string | undefined
  const path = known === undefined ? program.paths.find((one) => /\bHttp\/Kernel\.php$/.test(one)) : undefined
  const text = known ?? (path ? program.excerpt(path, 1, 1000) : '')
  found.set('laravel kernel', text)
  const at = text.search(new RegExp(`['"]${name.replace(/\W/g, '\\$&')}['"]\\s*=>\\s*\\[`))
  // Runs from the name to the first closing bracket. Line comments are cut out so that a guard
  // which is commented out in the list does not count.
  return at < 0 ? '' : text.slice(at, text.indexOf(']', at)).replace(/\/\/.*$/gm, '')
}

const aroundIn = (value: Value | undefined): Around => {
  // A call straight on `Route` has no `Around` behind it and starts from an empty one.
  const one = oneOf(value) as Outside
  return one.path === 'laravel.Around' ? (one.data as Around) : { prefix: '', guards: [] }
}

const gather =
  (change: (around: Around, call: Call) => Partial<Around>): Native =>
  (call) => {
    // Makes a new value rather than changing the old one, so a chain that is used twice does not
    // pick up what the other use added. Members that `change` leaves out keep what they had.
    const around = aroundIn(call.self)
    return outside('laravel.Around', { data: { ...around, ...change(around, call) } })
  }

/**
 * Accepts names, lists of names and classes such as `Authenticate::class`, which count by their
 * class name. Anything else adds nothing.
 */
const middlewareIn = (args: readonly Value[]): string[] =>
  args.flatMap((one) =>
    one.is === 'list' ? listOfTexts(one) : (plainTextOf(one) ?? (one.is === 'type' ? one.code.name : [])),
  )

const group: Native = (call) => {
  const { tracer, args, module } = call
  const around = aroundIn(call.self)
  // Before version 8, what is around stood in an array.
  const said = args.length > 1 ? membersOf(args[0]) : new Map<string, Value>()
  // The group's own router holds only its guards and what is filled in below; the prefix belongs
  // to the entry that mounts it, so routes inside do not repeat it.
  const router = Routers.of(tracer).make(style)
  const guards = [...around.guards, ...middlewareIn([said.get('middleware') ?? unknown])]
  router.add({ is: 'guards', guards: guards.map(guardNamed) })
  // Must come before the push: `routerNow` still answers with the outer router here, and
  // afterwards it would mount the group in itself.
  routerNow(call).add({ is: 'router', path: joinPaths(around.prefix, pathIn(said.get('prefix'))), router })
  const stack = (tracer.found.get('laravel') as Router[] | undefined) ?? []
  tracer.found.set('laravel', stack)
  stack.push(router)
  // Remembered so that a nested group without a controller inherits this one, while a nested group
  // with its own gives it back when it ends.
  const before = tracer.found.get('laravel controller')
  if (around.controller) tracer.found.set('laravel controller', around.controller)
  const fill = args.at(-1) ?? unknown
  // A group is filled by a function or by a file named by its path. The routes of a file loaded
  // this way land in this group, since `routerNow` prefers the stack to the file's own router.
  if (fill.is === 'function') tracer.call(fill, [], module)
  else tracer.invoke(outside('require'), { ...call, args: [fill] })
  tracer.found.set('laravel controller', before)
  stack.pop()
  return unknown
}

/** `[UserController::class, 'show']`, `'UserController@show'`, a class that can be called, a function. */
function handlerOf({ tracer, module }: Call, value: Value | undefined): Value {
  const one = oneOf(value)
  if (one.is === 'list') return methodIn(one.items[0], textOf(one.items[1]) ?? '__invoke')
  if (one.is === 'type') return methodIn(one, '__invoke')
  if (one.is !== 'text') return one
  // `UserController@show` splits into class and method. A bare `show` has no second part and is
  // looked up in the controller of the group around it.
  const [first = '', name] = one.text.split('@')
  if (!name) return methodIn(tracer.found.get('laravel controller') as Value | undefined, first)
  const short = first.split('\\').at(-1)!
  // Searches the PHP program by the short name, without its namespace, and takes the first match;
  // only if there is none are the names of the current module asked.
  const found = tracer.program.defining('php', short).flatMap((other) => other.types.get(short) ?? [])[0]
  return methodIn(found ?? tracer.names.find(module, short, 'type'), name)
}

/**
 * Gives `unknown` when the value is no class or the class lists no such method. `addActions`
 * depends on that to leave out operations a controller does not have.
 */
export function methodIn(type: Value | undefined, name: string): Value {
  const one = oneOf(type)
  const code = one.is === 'type' ? one.code.methods.find((method) => method.name === name) : undefined
  return code && one.is === 'type' ? methodOf(code, one.code, one.module) : unknown
}

/** What was added by one call may still be changed by the next. */
interface Added {
  /**
   * This is the same array that the route's `read` closure holds, so a later
   * `->middleware('auth')` still reaches a route that has already been added.
   */
  guards: string[]
  routes: Route[]
}
const addedBy = ({ self }: Call) => (self as Outside).data as Added

const addRoutes = (
  call: Call,
  methods: readonly string[],
  path: Value | undefined,
  said: Value | undefined,
): Value => {
  const around = aroundIn(call.self)
  // Copied because later calls push onto it; without the copy a guard for one route would spread
  // to others made from the same `Around`.
  const guards = [...around.guards]
  const handlers = [handlerOf(call, said)]
  const { module, line } = call
  // One route for each method, all sharing the handlers and guards: `match(['get', 'post'], …)`
  // makes two, and a later `where` or `middleware` applies to both.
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
    const names = first?.is === 'list' ? listOfTexts(first) : [plainTextOf(first) ?? '']
    // Pairs of name and rule, from `where(['id' => '[0-9]+'])`, from `where('id', '[0-9]+')`, or
    // from names alone when `usual` supplies the rule.
    const rules =
      first?.is === 'object'
        ? [...first.members].map(([name, rule]) => [name, plainTextOf(rule)])
        : names.map((name) => [name, usual ?? plainTextOf(second)])
    // Rewrites the path in place: with `[0-9]+`, `{id}` becomes `{id<[0-9]+>}` and `{id?}` becomes
    // `{id<[0-9]+>?}`. The lookahead demands the end of the placeholder, so `id` does not touch
    // `{idea}`.
    for (const one of addedBy(call).routes) {
      for (const [name, rule] of rules)
        if (rule) one.path = one.path.replace(new RegExp(`\\{${name}(?=\\??\\})`), `{${name}<${rule}>`)
    }
    return call.self
  }

/** What an action of a controller answers: its name, its method and its path. */
type Action = [action: string, method: string, path: string]

/** The operations of a resource; an API has no forms. */
const resource: Native = (call) => {
  const path = pathIn(call.args[0])
  // Dots nest resources: `photos.comments` gives `photos/{photo}/comments` as `start` and
  // `photos/{photo}/comments/{comment}` as `detail`.
  const parts = path.split('.')
  // Dashes become underscores, as a PHP variable cannot hold them: `blog-posts` gives
  // `{blog_post}`.
  const one = (part: string) => `{${singular(part).replace(/-/g, '_')}}`
  const start = parts
    .map((part, index) => (index < parts.length - 1 ? `${part}/${one(part)}` : part))
    .join('/')
  // Only the last segment names the placeholder, so `admin/users` gives `admin/users/{user}`.
  const detail = `${start}/${one(parts.at(-1)!.split('/').at(-1)!)}`
  return addActions(call, [
    ['index', 'GET', start],
    ['store', 'POST', start],
    ['show', 'GET', detail],
    ['update', 'PUT', detail],
    ['update', 'PATCH', detail],
    ['destroy', 'DELETE', detail],
  ])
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
  const [, controller, options] = call.args
  const only = listOfTexts(membersOf(options).get('only'))
  const except = new Set(listOfTexts(membersOf(options).get('except')))
  const made = all.map(([action, method, at]) => ({
    action,
    method,
    at,
    handler: methodIn(controller, action),
  }))
  const chosen = { only, except }
  const router = Routers.of(call.tracer).make(style)
  for (const { action, method, at, handler } of made) {
    // An operation whose method was not found in the controller gets no route.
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
    // Has to follow `add` directly, as it marks the last entry. The mark lets a later `->only()`
    // or `->except()` tell the entries apart.
    actionOf.set(router.entries.at(-1)!, action)
  }
  keep(router, chosen)
  // Mounted at an empty path because each route already carries the prefix. The returned value
  // holds the same router, so calls later in the chain change what is mounted here.
  routerNow(call).add({ is: 'router', path: '', router })
  return outside('laravel.Resource', { data: { router, chosen } })
}

interface Chosen {
  only: string[]
  except: ReadonlySet<string>
}
/**
 * Keyed weakly by entry, so entries that `keep` drops are not held in memory by it.
 */
const actionOf = new WeakMap<object, string>()

function keep(router: Router, { only, except }: Chosen): void {
  const kept = router.entries.filter((entry) => {
    const action = actionOf.get(entry) ?? ''
    // An empty `only` sets no limit. With `only` as `index` and `show`, and `except` as `show`,
    // just `index` stays.
    return (only.length === 0 || only.includes(action)) && !except.has(action)
  })
  // Replaced within the same array, since the router is already mounted and a new array would not
  // be seen there.
  router.entries.splice(0, router.entries.length, ...kept)
}

/** One that is found by its own number needs none of what it belongs to. */
const shallow: Native = ({ self }) => {
  const { router } = (self as Outside).data as { router: Router }
  for (const entry of router.entries) {
    if (entry.is !== 'route' || !/\}$/.test(entry.route.path)) continue
    // `photos/{photo}/comments/{comment}` becomes `comments/{comment}`. Paths that do not end in a
    // placeholder, such as the list at `photos/{photo}/comments`, were skipped above and keep
    // their parent.
    entry.route.path = entry.route.path.replace(/[^/]+\/\{[^}]+\}\/(?=[^/]+\/\{[^}]+\}$)/, '')
  }
  return self
}

const choose =
  (how: 'only' | 'except'): Native =>
  ({ self, args }) => {
    const { router } = (self as Outside).data as { router: Router }
    const names = args.flatMap((one) => (one.is === 'list' ? listOfTexts(one) : (plainTextOf(one) ?? [])))
    // The other side is left empty and so limits nothing. Entries dropped by an earlier call are
    // gone, so chained calls can only narrow the choice.
    keep(router, how === 'only' ? { only: names, except: new Set() } : { only: [], except: new Set(names) })
    return self
  }

/**
 * `categories` gives `category`, `boxes` gives `box` and `users` gives `user`.
 */
const singular = (word: string): string =>
  word.endsWith('ies')
    ? `${word.slice(0, -3)}y`
    : /(?:ss|x|ch|sh)es$/.test(word)
      ? word.slice(0, -2)
      : word.replace(/s$/, '')

// ---- Reading a handler

const asks = /^auth\b|^can:|^role:|Authenticate|permission|admin|token|^signed$/i

function read(reading: Reading, own: readonly string[]): void {
  const { contract, tracer, route, guards } = reading
  // The route's own guards are joined with those of the routers around it; guard values without
  // string data are passed over.
  const names = [
    ...own,
    ...guards.flatMap((one) => (one.is === 'outside' && typeof one.data === 'string' ? [one.data] : [])),
  ]
  // The clearest sign wins: `auth:api` means a bearer token, even beside `auth.basic`. Names that
  // merely hint at signing in, or that the kernel maps to a list with `Authenticate`, are noted as
  // a gap instead of a guess.
  if (names.some((name) => /^auth:(?:sanctum|api|jwt|passport)/.test(name) || /jwt/i.test(name)))
    contract.signedIn('bearerAuth')
  else if (names.some((name) => name === 'auth.basic')) contract.signedIn('basicAuth')
  else if (names.some((name) => asks.test(name) || /Authenticate/.test(guardsBehind(tracer, name))))
    contract.gaps.add('auth-unknown')
  const handler = oneOf(route.handlers[0])
  // Guards are noted before this point, so a route with an unresolved handler still says how to
  // sign in.
  if (handler.is !== 'function') return
  const { module } = handler.scope
  const args = handler.code.parameters.map((parameter): Value => {
    const typed = parameter.type && { type: parameter.type, module }
    // Parameter and placeholder may be spelled differently: `blogPost` becomes the pattern
    // `blog_?Post`, which without regard to case matches both `{blogPost}` and `{blog_post}`.
    const isInPath = new RegExp(`\\{${parameter.name.replace(/([A-Z])/g, '_?$1')}[:?}]`, 'i').test(
      `${route.path}`,
    )
    const meaning = typed && tracer.meanings.of(typed)
    if (meaning?.is === 'defined' && isFormRequest(tracer, meaning.code, meaning.module)) {
      // The rules of such a request are recorded here, before the handler is traced, as the
      // handler itself need not mention them.
      noteRules(reading, meaning.code, meaning.module)
      return outside('laravel.Request')
    }
    if (meaning?.is === 'foreign' && /Request$/.test(meaning.name)) return outside('laravel.Request')
    if (!isInPath) return typed ? tracer.instance(typed) : unknown
    const variable = variableFor(reading, parameter.name)
    const input = contract.path.get(variable)
    if (meaning?.is === 'defined') {
      // A model stands for the number that finds it, and there may be none.
      contract.replies.push({ status: '404' })
      // `{post:slug}` finds the model by a text, while `{post}` and `{post:id}` use its number
      // unless the class builds on UUIDs or ULIDs.
      const isNamed = new RegExp(`\\{${variable}:(?!id\\b)`).test(route.path)
      input.schema = {
        type:
          isNamed ||
          (meaning.code.bases.length > 0 && /HasUuids|HasUlids/.test(JSON.stringify(meaning.code.bases)))
            ? 'string'
            : 'integer',
      }
      return tracer.instance(typed!)
    }
    if (typed) input.schema = schemasOf(tracer).ofType(typed)
    return { is: 'input', input }
  })
  // Emptied before the call so that nothing thrown in an earlier reading remains when
  // `replyToErrors` runs.
  tracer.thrown = []
  const value = tracer.call(handler, args, module)
  contract.isFollowed = true
  const answer = answerWith(contract)
  // A handler with several returns can yield several values, and each is answered on its own.
  for (const one of allOf(value)) answerLaravel(reading, one, answer)
  replyToErrors(reading)
}

const variableFor = ({ route }: Reading, name: string): string => {
  // Compares without underscores and case, then returns the path's own spelling: `blogPost` finds
  // `blog_post`. With no match the parameter's name is used.
  const plain = name.replace(/_/g, '').toLowerCase()
  return (
    [...route.path.matchAll(/\{(\w+)/g)]
      .map(([, one]) => one!)
      .find((one) => one.replace(/_/g, '').toLowerCase() === plain) ?? name
  )
}

function answerLaravel(reading: Reading, value: Value, answer: (value: Value) => void): void {
  const { contract, tracer } = reading
  if (value.is === 'outside' && value.path === 'laravel.Response') {
    const { status, value: body, mediaType } = value.data as Made
    // A missing body, a `null` or status 204 is recorded without content; 204 leaves the body out
    // even when one was given.
    const isNothing = !body || (body.is === 'constant' && body.value === null) || status === '204'
    contract.reply({
      status: status ?? '200',
      ...(!isNothing && { value: body, mediaType: mediaType ?? 'application/json' }),
    })
    return
  }
  // A resource puts what it holds under `data`.
  const typed = value.is === 'object' ? value.type : value.is === 'instance' ? value.typed : undefined
  const meaning = typed && tracer.meanings.of(typed)
  if (meaning?.is === 'defined' && isResource(tracer, meaning.code, meaning.module)) {
    contract.reply({ status: contract.status ?? '200', schema: wrapped(schemasOf(tracer).ofType(typed!)) })
    return
  }
  answer(value)
}

const buildsOn = (pattern: RegExp) =>
  function builds(tracer: Tracing, type: TypeCode, module: Module): boolean {
    // Climbs through the program's own classes until a foreign base fits, so `StoreUser` on
    // `BaseRequest` on `FormRequest` counts. One fitting base is enough, and a class that resolves
    // to itself as its base is not followed.
    return type.bases.some((base) => {
      const of = tracer.meanings.of({ type: base, module })
      return of.is === 'foreign'
        ? pattern.test(of.name)
        : of.is === 'defined' && of.code !== type && builds(tracer, of.code, of.module)
    })
  }
const isFormRequest = buildsOn(/FormRequest$/)
const isResource = buildsOn(/JsonResource$|ResourceCollection$/)

function noteRules(reading: Reading, type: TypeCode, module: Module): void {
  // `rules()` is traced like any other method and what it returns becomes the schema. A class
  // without one records nothing.
  const rules = type.methods.find(({ name }) => name === 'rules')
  if (rules)
    noteChecked(reading, schemaOfRules(reading.tracer.call(methodOf(rules, type, module), [], module)))
}

/** What is checked comes in the query of a request that has no body. */
function noteChecked({ contract }: Pick<Reading, 'contract'>, schema: JsonObject): void {
  if (/^(?:GET|HEAD|DELETE)$/.test(contract.method)) checked({ is: 'input', input: contract.query }, schema)
  else {
    // Searching the written-out schema also finds files nested in lists or objects; one file
    // anywhere makes the whole body multipart.
    const hasFile = JSON.stringify(schema).includes(`"format":"${binary.format}"`)
    // Cleared first so that a body type noted earlier does not stay beside the one that the rules
    // call for.
    contract.bodyTypes.clear()
    contract.bodyAs(hasFile ? 'multipart/form-data' : 'application/json').schema = schema
  }
}

interface Made {
  status?: string
  value?: Value
  mediaType?: string
}
const made = (data: Made) => outside('laravel.Response', { data })

const validate: Native = ({ tracer, args }) => {
  // Takes the first argument that is an object as the rules. That is why `Validator.make` drops
  // its first argument, the data, before it comes here.
  const schema = schemaOfRules(args.find((one) => one.is === 'object'))
  noteChecked(tracer, schema)
  return shaped(schema)
}

/** `$request->input('name')`, from the body or the query. */
const input: Native = ({ tracer, args }) => inputNamed(tracer, plainTextOf(args[0]))

function inputNamed({ contract }: Call['tracer'], name: string | undefined): Value {
  const isInQuery = /^(?:GET|HEAD|DELETE)$/.test(contract.method)
  // Kept as a function because asking for a body can create one, which a GET, HEAD or DELETE
  // request must not get. A body type already chosen, such as multipart, is used again rather than
  // joined by JSON.
  const body = () => (contract.bodyTypes.size > 0 ? contract.body : contract.bodyAs('application/json'))
  const from = isInQuery ? contract.query : body()
  return name === undefined ? { is: 'input', input: from } : { is: 'input', input: from.get(name) }
}

const typedInput =
  (schema: JsonObject): Native =>
  (call) => {
    const value = input(call)
    // The input itself takes on the type, so `$request->integer('page')` also describes `page` in
    // the query or body.
    if (value?.is === 'input') value.input.becomes(schema)
    return value
  }

const response =
  (mediaType?: string): Native =>
  ({ args }) => {
    const status = statusOf(args[1])
    // Parts that are absent are left out rather than set to undefined; `answerLaravel` then fills
    // in 200 and JSON.
    return made({
      ...(args[0] && { value: args[0] }),
      ...(status && { status }),
      ...(mediaType && { mediaType }),
    })
  }

const verbs = ['get', 'post', 'put', 'patch', 'delete', 'options']
/**
 * Serves both `Route::` and an `Around`, so these can start a chain or continue it. Names that do
 * not matter here, such as `name` and `domain`, still go through `gather`, as the prefix and
 * guards would otherwise be lost to the calls after them.
 */
const routeCalls: Record<string, Native> = {
  ...Object.fromEntries(verbs.map((name) => [name, route(name.toUpperCase())])),
  any: route('*'),
  match: (call) => {
    const methods = listOfTexts(call.args[0]).map((one) => one.toUpperCase())
    return addRoutes(call, methods, call.args[1], call.args[2])
  },
  ...each('apiResource resource', resource),
  ...each('singleton apiSingleton', singleton),
  ...each('apiResources resources', ((call) => {
    for (const [name, controller] of membersOf(call.args[0]))
      resource({ ...call, args: [{ is: 'text', text: name }, controller] })
    return unknown
  }) as Native),
  group,
  prefix: gather(({ prefix }, { args }) => ({ prefix: joinPaths(prefix, pathIn(args[0])) })),
  middleware: gather(({ guards }, { args }) => ({ guards: [...guards, ...middlewareIn(args)] })),
  controller: gather((_, { args }) => (args[0] ? { controller: args[0] } : {})),
  ...each(
    'name domain withoutMiddleware scopeBindings as namespace',
    gather(() => ({})),
  ),
}

/**
 * The calls from `laravelData` are spread first, so an entry below with the same name takes their
 * place.
 */
export const laravel: Framework = {
  style,
  uses: /Illuminate\\(?:Support\\Facades\\Route|Routing)\b|\bSchema::(?:create|table)\(|\bRoute::(?:get|post|put|patch|delete|apiResource|resource|prefix|middleware|group)\(/,
  derived: laravelData.derived!,
  members: {
    'laravel.Token.plainTextToken': () => shaped({ type: 'string' }),
    'laravel.Token.accessToken': () => shaped({ type: 'string' }),
    // `$request->name`
    // What the program itself has put there comes with no request.
    ...methodsOf(
      ['laravel.Request'],
      each('attributes session server route', () => unknown),
    ),
    'laravel.Request.*': (_, tracer, name) => inputNamed(tracer, name),
  },
  calls: {
    ...laravelData.calls,
    // Builds the path from the first folder above that holds a `composer.json`, so that a group
    // can load the file it names.
    base_path: ({ tracer, args, module }) => {
      const root = [...foldersAbove(module.path)].find((one) =>
        tracer.program.settings.has(within(one, 'composer.json')),
      )
      return text(`/${within(root ?? '', textOf(args[0]) ?? '')}`)
    },
    ...methodsOf(['Route', 'laravel.Around'], routeCalls),
    ...methodsOf(['laravel.Route'], {
      middleware: (call) => {
        addedBy(call).guards.push(...middlewareIn(call.args))
        return call.self
      },
      where: where(),
      whereNumber: where('[0-9]+'),
      whereUuid: where('uuid'),
      ...each('name whereAlpha whereAlphaNumeric whereIn withoutMiddleware', ({ self }: Call) => self),
    }),
    'laravel.Resource.shallow': shallow,
    'laravel.Resource.only': choose('only'),
    'laravel.Resource.except': choose('except'),
    ...each(
      'laravel.Resource.middleware laravel.Resource.names laravel.Resource.parameters laravel.Resource.scoped',
      ({ self }: Call) => self,
    ),
    ...methodsOf(['laravel.Request'], {
      ...each('validate validateWithBag', validate),
      ...each('validated safe all only except input get post json', input),
      // Reads the query whatever the method, unlike `input`, which turns to the body for a POST.
      query: ({ tracer, args }) => {
        const name = plainTextOf(args[0])
        return {
          is: 'input',
          input: name === undefined ? tracer.contract.query : tracer.contract.query.get(name),
        }
      },
      string: input,
      integer: typedInput({ type: 'integer' }),
      float: typedInput({ type: 'number' }),
      boolean: typedInput({ type: 'boolean' }),
      date: typedInput(format('date')),
      header: ({ tracer, args }) => {
        const name = plainTextOf(args[0])
        return name ? { is: 'input', input: tracer.contract.header.get(name) } : unknown
      },
      bearerToken: ({ tracer }) => {
        tracer.contract.signedIn('bearerAuth')
        return unknown
      },
      file: ({ tracer, args }) => {
        // A file does not come in JSON, so a JSON body opened by an earlier `input` call makes way
        // for multipart.
        tracer.contract.bodyTypes.delete('application/json')
        tracer.contract.bodyAs('multipart/form-data').get(plainTextOf(args[0]) ?? 'file').schema = binary
        return shaped(binary)
      },
      ...each('has filled hasFile', () => shaped({ type: 'boolean' })),
      user: () => unknown,
    }),
    'Validator.make': (call) => validate({ ...call, args: call.args.slice(1) }),
    // `request('name')` reads one input, while `request()` is the request itself for further
    // calls.
    request: (call) => (call.args.length > 0 ? input(call) : outside('laravel.Request')),
    response: ({ args }) => (args.length > 0 ? response()({ args } as Call) : outside('laravel.responses')),
    ...methodsOf(['laravel.responses', 'Response'], {
      json: response('application/json'),
      noContent: ({ args }) => made({ status: statusOf(args[0]) ?? '204' }),
      ...each('download file stream streamDownload', () =>
        made({ value: shaped(binary), mediaType: 'application/octet-stream' }),
      ),
      make: response(),
    }),
    ...each('JsonResponse', response('application/json')),
    ...each('laravel.Response.setStatusCode', (({ self, args }) => {
      const status = statusOf(args[0])
      // Copies the response with the new status, keeping its body and media type. A status that
      // cannot be read leaves the former one.
      return made({ ...((self as Outside).data as Made), ...(status && { status }) })
    }) as Native),
    ...each(
      'laravel.Response.header laravel.Response.withHeaders laravel.Response.cookie',
      ({ self }: Call) => self,
    ),
    ...each('abort abort_if abort_unless', (({ tracer, args }) => {
      // The status is first in `abort(404)` but second in `abort_if($gone, 404)`, so the first
      // argument that reads as a status is taken. Tracing goes on afterwards, so the other replies
      // are found too.
      const status = args.map(statusOf).find(Boolean)
      if (status) tracer.contract.replies.push({ status })
      return unknown
    }) as Native),
    ...each('any.response', (({ self, tracer }) => {
      // A typed value is wrapped here because it leaves as a `laravel.Response`, and
      // `answerLaravel` returns before it would wrap a resource itself.
      const typed = self?.is === 'object' ? self.type : self?.is === 'instance' ? self.typed : undefined
      return made({ value: typed ? shaped(wrapped(schemasOf(tracer).ofType(typed))) : (self ?? unknown) })
    }) as Native),
    // A page for people.
    view: () => made({ value: shaped({ type: 'string' }), mediaType: 'text/html' }),
    ...each('route url asset action config trans __ str Str.slug Str.random Str.limit', () =>
      shaped({ type: 'string' }),
    ),
    'any.createToken': () => outside('laravel.Token'),
    ...each('any.load any.fresh any.refresh any.loadMissing any.only', ({ self }: Call) => self),
    ...each('Rule.in', (({ args }) =>
      outside('Rule.in()', {
        data: args.flatMap((one) => (one.is === 'list' ? listOfTexts(one) : (plainTextOf(one) ?? []))),
      })) as Native),
    ...each('Rule.enum Enum', (({ args, tracer }) => {
      // Gives the same kind of value as `Rule.in`, so both can be read alike; an enum without
      // known choices gives an empty list.
      const choices = schemasOf(tracer).resolved(schemasOf(tracer).ofValue(args[0])).enum
      return outside('Rule.in()', { data: choices ?? [] })
    }) as Native),
    bcrypt: () => shaped({ type: 'string' }),
    'Hash.make': () => shaped({ type: 'string' }),
    // Takes the default written in the call, or `null` when there is none; no environment is read.
    env: ({ args }) => args[1] ?? constant(null),
  },
}
