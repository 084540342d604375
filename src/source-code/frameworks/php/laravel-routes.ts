/*
 * Follows the calls in files of routes and adds a route to the current router for each method and
 * path they name. Calls before a route, such as `prefix` or `middleware`, gather settings that
 * `addRoutes` reads from the value it is called on. It returns a `laravel.Route` that holds the
 * new routes and their list of guards, and calls chained after it change those same objects in
 * place. Handlers are read later, through the `read` function of each route, so such changes still
 * count by then.
 */
import { type Call, methodsOf, type Native, type Tracing } from '../../program/natives'
import { once } from '../../program/once'
import { membersOf, outside, pathIn, plainTextOf, unknown, type Value } from '../../program/values'
import { each } from '../../types/basics'
import { joinPaths, type Route } from '../routes'
import { statusOf } from '../status'
import { crud } from './laravel-backpack'
import { controllerNamed, handlerOf } from './laravel-controllers'
import { forgeryCalls } from './laravel-forgery'
import {
  type Added,
  addedBy,
  aroundIn,
  gather,
  group,
  routerNow,
  standingBefore,
  withRouting,
} from './laravel-groups'
import { ownNames, without } from './laravel-guards'
import { read } from './laravel-handlers'
import { jsonApiCalls } from './laravel-jsonapi'
import { middlewareCalls, middlewareIn } from './laravel-middleware'
import { finders } from './laravel-models'
import { packageCalls } from './laravel-packages'
import { addActions, resourceCalls, resourceRoutes, variableOf } from './laravel-resource-routes'
import { page, redirect } from './laravel-responses'
import { listOfTexts } from './laravel-rules'
import { signInCalls } from './laravel-sign-in'

// `Route::get('/orders', [OrderController::class, 'index'])` and the other ways to add a route or change one.

/** `Route::pattern('id', '[0-9]+')` holds for every variable of that name. */
const patterns = once((): Map<string, string> => new Map())

/**
 * A rule that isn't plain text is skipped, and a later one for the same name takes the place of
 * the earlier.
 */
const notePattern = (tracer: Tracing, name: string | undefined, rule: Value | undefined): void => {
  const said = plainTextOf(rule)
  if (name && said) patterns(tracer).set(name, said)
}

/**
 * With the rule `[0-9]+` for `id`, `/orders/{id?}` becomes `/orders/{id<[0-9]+>?}`: the lookahead
 * leaves the question mark and the brace where they are. It runs when a route is added, so a
 * pattern noted afterwards doesn't reach routes that exist already.
 */
const ruled = (tracer: Tracing, path: string): string =>
  path.replace(/\{(\w+)(?=\??\})/g, (whole, name: string) => {
    const rule = patterns(tracer).get(name)
    return rule ? `${whole}<${rule}>` : whole
  })

/**
 * Every way to add a route in this table ends here. `said` is whatever stands for the handler: a
 * closure, a controller with its method, an array with `uses`, or a ready response such as `page`.
 */
const addRoutes = (
  call: Call,
  methods: readonly string[],
  path: Value | undefined,
  said: Value | undefined,
): Value => {
  // Prefix and guards of the groups around come from the value the call is made on; callers that
  // pass `self: undefined` bring no such value along.
  const around = aroundIn(call.self)
  // `['uses' => 'UserController@show', 'middleware' => 'auth']`
  const own = membersOf(said).get('middleware')
  // Guards from around stand before the route's own, and `withoutMiddleware` adds its entries
  // after those it is to undo.
  const guards = [...around.guards, ...(own ? middlewareIn([own]) : [])]
  const handlers = [handlerOf(call, said)]
  const { module, line } = call
  const whole = ruled(call.tracer, joinPaths(around.prefix, pathIn(path)))
  // All methods of one call share one list of guards. The function `read` keeps hold of that list
  // rather than a copy, which is why a later `can()` still has an effect.
  const routes = methods.map((method): Route => {
    return { method, path: whole, module, line, handlers, read: (reading) => read(reading, guards) }
  })
  // Kept beside the route and not in it; `->name()` writes the same entry later.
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
    // Three forms: `where(['id' => '[0-9]+'])` with a rule for each name, `whereNumber(['id',
    // 'page'])` with one rule for several names, and `where('id', '[0-9]+')`. A `usual` rule goes
    // before the second argument.
    const [first, second] = call.args
    const names = first?.is === 'list' ? listOfTexts(first) : [plainTextOf(first) ?? '']
    const rules =
      first?.is === 'object'
        ? [...first.members].map(([name, rule]) => [name, plainTextOf(rule)])
        : names.map((name) => [name, usual ?? plainTextOf(second)])
    // A rule that is there already is replaced: `{id<[0-9]+>}` with `whereUuid('id')` becomes
    // `{id<uuid>}`. So what a route says itself goes before `Route::pattern`.
    for (const one of addedBy(call).routes) {
      for (const [name, rule] of rules)
        if (rule)
          one.path = one.path.replace(new RegExp(`\\{${name}(?:<[^}]*>)?(?=\\??\\})`), `{${name}<${rule}>`)
    }
    return call.self
  }

const verbs = ['get', 'post', 'put', 'patch', 'delete', 'options']
/**
 * Shared by the facade, the router and the value of a group that is being gathered, so that each
 * of them can be chained in the same way.
 */
const groupCalls: Record<string, Native> = {
  ...Object.fromEntries(verbs.map((name) => [name, route(name.toUpperCase())])),
  any: route('*'),
  ...each('match addRoute', ((call) => {
    // The methods come first here, which moves path and handler one place on. If they can't be
    // read, the route stands for every method, as with `any`.
    const [said] = call.args
    const methods = said?.is === 'list' ? listOfTexts(said) : [plainTextOf(said) ?? '*']
    return addRoutes(
      call,
      methods.map((one) => one.toUpperCase()),
      call.args[1],
      call.args[2],
    )
  }) as Native),
  ...resourceRoutes,
  // Two calls have this name: with a function it opens a group, otherwise it registers a table of
  // resources.
  resources: (call) =>
    call.args[0]?.is === 'function'
      ? group(call, outside('laravel.Server'))
      : resourceRoutes.resources!(call),
  group: (call) => group(call),
  prefix: gather(({ prefix }, { args }) => ({ prefix: joinPaths(prefix, pathIn(args[0])) })),
  middleware: gather(({ guards }, { args }) => ({ guards: [...guards, ...middlewareIn(args)] })),
  withoutMiddleware: gather(({ guards }, { args }) => ({
    guards: [...guards, ...middlewareIn(args).map(without)],
  })),
  controller: gather((_, { args }) => (args[0] ? { controller: args[0] } : {})),
  namespace: gather(({ space }, { args }) => {
    // Namespaces nest: `Admin` inside of `App\Http` gives `App\Http\Admin`. A leading backslash is
    // dropped so that joining doesn't double it.
    const own = plainTextOf(args[0])?.replace(/^\\/, '')
    return own ? { space: space ? `${space}\\${own}` : own } : {}
  }),
  can: gather(({ guards }) => ({ guards: [...guards, 'can:'] })),
  pattern: ({ tracer, args: [name, rule], self }) => {
    notePattern(tracer, plainTextOf(name), rule)
    return self
  },
  patterns: ({ tracer, args: [all], self }) => {
    for (const [name, rule] of membersOf(all)) notePattern(tracer, name, rule)
    return self
  },
  // Only a function is noted as the finder of a variable; anything else given here is passed over.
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
  // The response itself serves as the handler. The status is the third argument, after the target:
  // `Route::redirect('/old', '/new', 301)`; without one it is 302.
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
    // Added under each owner a chain may start from, so the macro is found on the facade, within a
    // group and on the router alike.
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
    // Pushes into the list that the routes already hold; putting a new list in its place would
    // leave their `read` functions with the old one.
    can: (call) => {
      addedBy(call).guards.push('can:')
      return call.self
    },
    withoutMiddleware: standingBefore(without),
    // `Route::get('cars')->uses('CarController@index')`
    uses: (call) => {
      // Takes the place of the handler from when the route was added, which `Route::get('cars')`
      // alone didn't have.
      for (const one of addedBy(call).routes) one.handlers = [handlerOf(call, call.args[0])]
      return call.self
    },
    name: (call) => {
      for (const one of addedBy(call).routes) ownNames.set(one, plainTextOf(call.args[0]) ?? '')
      return call.self
    },
    whereAlpha: where('[a-zA-Z]+'),
    whereAlphaNumeric: where('[a-zA-Z0-9]+'),
    // Becomes a choice between the texts: `whereIn('state', ['draft', 'sent'])` turns `{state}`
    // into `{state<draft|sent>}`. The rule is worked out for each call, so `where` is made anew
    // here.
    whereIn: (call) => where(listOfTexts(call.args[1]).join('|'))(call),
  }),
  'Volt.route': (call) => addRoutes({ ...call, self: undefined }, ['GET'], call.args[0], unknown),
  ...resourceCalls,
}
