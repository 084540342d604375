/*
 * Turns the resource calls of Laravel's router into single routes. Each registering call works out
 * its paths and hands a list of actions to `addActions`, which looks up the controller's methods,
 * fills a new router and adds that router to the current one. The returned value carries the same
 * router in its `data`, so chained calls such as `only`, `shallow` or `parameters` edit routes
 * that are already registered. Singletons carry their original call instead, so that later calls
 * can add further actions under the same options.
 */
import type { Call, Native, Tracing } from '../../program/natives'
import {
  membersOf,
  type Outside,
  oneOf,
  outside,
  pathIn,
  plainTextOf,
  unknown,
  type Value,
} from '../../program/values'
import { each } from '../../types/basics'
import { singularOf } from '../plural'
import { joinPaths, type Router, Routers } from '../routes'
import { controllerNamed, methodIn, placed } from './laravel-controllers'
import { aroundIn, routerNow, standingBefore, style } from './laravel-groups'
import { without } from './laravel-guards'
import { read } from './laravel-handlers'
import type { Action } from './laravel-jsonapi'
import { middlewareIn } from './laravel-middleware'
import { listOfTexts } from './laravel-rules'

// `Route::resource('orders', OrderController::class)` has a route for each thing that one does with orders.

/** `docks.boats` is `docks/{dock}/boats`. */
function nested(path: string): string {
  const parts = path.split('.')
  return parts.map((part, at) => (at < parts.length - 1 ? `${part}/{${variableOf(part)}}` : part)).join('/')
}

/**
 * Only the last segment counts, so a prefix in the name doesn't matter: `admin/order-items` gives
 * `order_item`, and `docks/{dock}/boats` gives `boat`.
 */
export const variableOf = (part: string) => singularOf(part.split('/').at(-1)!).replace(/-/g, '_')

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
    // The forms stand before `show` because `orders/create` also fits `orders/{order}`, and
    // Laravel takes the first route that matches.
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
    // The options are shared by all pairs and come second here, while `resource` expects them
    // third, after the name and the controller.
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
    // The new path sends chained calls to the `laravel.Singleton` entries, and `data` holds what
    // those need: the call to repeat and the actions not yet added.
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
    // Running the first call again applies its controller, options and group prefix to the extra
    // actions too.
    addActions(single.call, choose(single))
    return self
  }

/** @param isWhole whether all of them are there, whatever the controller has */
export function addActions(call: Call, all: readonly Action[], isWhole = false): Outside {
  const [, said, options] = call.args
  const name = plainTextOf(said)
  // A controller given as text is looked up by name; anything else is resolved as a value.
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
    // An action without a method in the controller gets no route: one that lacks `destroy` has no
    // DELETE. The exception is a controller that may inherit the method from where it can't be
    // seen.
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
    // `keep` filters by action, which a route itself doesn't hold, so it is noted right after
    // `add`, while the entry is still the last one.
    actionOf.set(router.entries.at(-1)!, action)
  }
  keep(router, chosen)
  // The path is empty because the group's prefix has already been joined to each route.
  routerNow(call).add({ is: 'router', path: '', router })
  return outside('laravel.Resource', { data: { router, chosen, guards } })
}

/** `class Posts extends Orders\\Http\\ListController`: what a controller of a package can do stands elsewhere. */
function buildsOnPackage(tracer: Tracing, type: Value): boolean {
  if (type.is !== 'type') return false
  const { code, module } = type
  return code.bases.some((base) => {
    const meaning = tracer.meanings.of({ type: base, module })
    // A base defined in the program is followed upwards; the comparison stops a class that
    // resolves to itself from recurring forever.
    if (meaning.is === 'defined')
      return meaning.code !== code && buildsOnPackage(tracer, { ...type, ...meaning, is: 'type' })
    const name = base.is === 'named' ? base.name : ''
    const from = module.code.imports.find(({ local }) => local === name)
    // The imported name is tested, not the local one, so an alias still counts. Illuminate's own
    // controllers are left out, as they bring no resource actions.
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
    // An empty `only` sets no limit, and `except` wins over it: `only` of index and show with
    // `except` of show leaves index.
    return (only.length === 0 || only.includes(action)) && !except.has(action)
  })
  // Changed in place, since the enclosing router and the returned value share this router.
  router.entries.splice(0, router.entries.length, ...kept)
}

/** One that is found by its own number needs none of what it belongs to. */
const shallow: Native = ({ self }) => {
  const { router } = (self as Outside).data as { router: Router }
  for (const entry of router.entries) {
    if (entry.is !== 'route' || !/\}$/.test(entry.route.path)) continue
    // `docks/{dock}/boats/{boat}` becomes `boats/{boat}`, while the list at `docks/{dock}/boats`
    // was skipped above and keeps its parent.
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
      // The leading slash makes the name match a whole segment: `users` turns `/users/{user}` into
      // `/users/{person}` but leaves `/superusers/{user}` alone.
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
    // Takes both `only('index', 'show')` and `only(['index', 'show'])`; a name that can't be read
    // as text is dropped.
    const names = args.flatMap((one) => (one.is === 'list' ? listOfTexts(one) : (plainTextOf(one) ?? [])))
    keep(router, how === 'only' ? { only: names, except: new Set() } : { only: [], except: new Set(names) })
    return self
  }

/** What adds them. */
export const resourceRoutes: Record<string, Native> = {
  apiResource: resource(false),
  resource: resource(true),
  apiResources: resources(false),
  resources: resources(true),
  singleton: singleton(true),
  apiSingleton: singleton(false),
}

/** What is said of them afterwards. */
export const resourceCalls: Record<string, Native> = {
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
  'laravel.Resource.parameter': ({ self, args }) =>
    renamed(self, new Map([[plainTextOf(args[0]) ?? '', args[1] ?? unknown]])),
  'laravel.Resource.middleware': standingBefore((name) => name),
  'laravel.Resource.withoutMiddleware': standingBefore(without),
  ...each('laravel.Resource.names laravel.Resource.scoped', ({ self }: Call) => self),
}
