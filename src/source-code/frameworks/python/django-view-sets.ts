/*
 * Turns each entry of a set of registered view sets into routes, sorted by what its view evaluates
 * to: a package's set gets routes from the names of its actions, a class of the program is looked
 * into, and the rest is noted as lost. For a class, one placed set holds the addresses and an
 * `add` function, and the usual and the marked actions both go through it to reach the router.
 * Contracts are not filled here: each route carries a `read` closure that does so when it is run.
 */
import type { Tracing } from '../../program/natives'
import { isTrue, itemsOf, type Located, oneOf, plainTextOf, type Value } from '../../program/values'
import { allMethods, methodNamed } from '../marks'
import type { Reading, Route, Router } from '../routes'
import { noteKeys, readAction, readOwn } from './django-actions'
import { basesOf } from './django-classes'
import { noteParsers } from './django-parsers'
import { actionMethods, actionsOf, bulkMethods } from './django-ready'
import { renderAnswers } from './django-renderers'
import { after, lookupOf, lostViewSets, type ViewSets } from './django-urls'
import { addsAction, answererOf, isAllowed } from './django-views'
import { nameRoute } from './route-names'

export function addViewSets(
  tracer: Tracing,
  router: Router,
  before: string,
  sets: ViewSets,
  spaces: readonly string[] = [],
): void {
  for (const entry of sets.entries) {
    const view = oneOf(entry.views)
    // Only the last part of a dotted path counts, so `a.b.ModelViewSet` is looked up as
    // `ModelViewSet`. An outside view without known actions ends up among the lost ones.
    const foreign = view.is === 'outside' ? actionsOf(view.path.split('.').at(-1)!) : []
    if (foreign.length > 0) addForeignSet(router, after(before, entry.prefix), entry, sets.end, foreign)
    else if (view.is === 'type') addSet(tracer, router, before, sets, entry, view, spaces)
    else lostViewSets(tracer).set(entry.module.path, entry.line)
  }
}

type Entry = ViewSets['entries'][number]

/** A view set of a package, of which only the names of its actions are known. */
function addForeignSet(
  router: Router,
  start: string,
  { views, line, module }: Entry,
  end: string,
  actions: readonly string[],
): void {
  const read = ({ contract }: Reading) => contract.gaps.add('auth-unknown')
  for (const [method, isDetail] of actions.map((name) => actionMethods[name]!)) {
    const path = `${start}${isDetail ? '/<id>' : ''}${end}`
    router.add({ is: 'route', route: { method, path, module, line, handlers: [oneOf(views)], read } })
  }
}

/** A view set at its address. */
interface PlacedSet {
  tracer: Tracing
  view: Located<'type'>
  /** The address of the whole list, and that of one thing in it. */
  start: string
  detail: string
  routes: ViewSets['routes']
  /** The address that a router of the program's own says: `{prefix}/{lookup}/{url_path}`. */
  placeOf(url: string, name?: string): string
  add(method: string, path: string, handler: Value, follow: (reading: Reading) => void, action?: string): void
}

function addSet(
  tracer: Tracing,
  router: Router,
  before: string,
  { end, routes, isBulk, above }: ViewSets,
  { prefix, line, module, name: called, above: outer }: Entry,
  view: Located<'type'>,
  spaces: readonly string[],
): void {
  const lookup = lookupOf(tracer, view)
  // A lookup of `pk` shows as `id`: with a start of `/users` the detail address is `/users/<id>`,
  // while a lookup of `slug` gives `/users/<slug>`.
  const own = lookup === 'pk' ? 'id' : lookup
  const start = after(before, prefix)
  const place: PlacedSet = {
    tracer,
    view,
    start,
    detail: `${start}/<${own}>`,
    routes,
    // With prefix `users`, lookup `pk` and name `ban`, `{prefix}/{lookup}/{url_path}` becomes
    // `users/<id>/ban` before it is joined to `before`. Without a name, `{url_path}` turns into
    // nothing.
    placeOf: (url, name = '') =>
      after(
        before,
        url.replace('{prefix}', prefix).replace('{lookup}', `<${own}>`).replace('{url_path}', name),
      ),
    add(method, path, handler, follow, action) {
      // The one check against `http_method_names`, so callers may offer any method and the refused
      // ones get no route.
      if (!isAllowed(tracer, view, method)) return
      const route: Route = {
        ...{ method, path: `${path}${end}`, module, line, handlers: [handler] },
        read: (reading) => {
          for (const [, name] of path.matchAll(/<(\w+)>/g)) reading.contract.path.get(name!)
          follow(reading)
          noteParsers(reading, view, module)
          renderAnswers(reading, view, module)
          // Later entries win in a map, so this set's own key replaces one of the same name from
          // an outer set.
          noteKeys(reading, new Map([...(above ?? []), ...(outer ?? []), [own, view]]))
        },
      }
      // `user` and `list` give `user-list`. Routes added without an action, as those of a custom
      // router's action maps, stay unnamed.
      if (called !== undefined && action) nameRoute(route, { name: `${called}-${action}`, spaces })
      router.add({ is: 'route', route })
    },
  }
  addUsualActions(place, isBulk)
  for (const method of allMethods(tracer, view)) addMarkedAction(place, method)
}

/** `list`, `create` and the others that a view set has by its name, or by what it builds on. */
function addUsualActions(
  { tracer, view, start, detail, routes, placeOf, add }: PlacedSet,
  isBulk?: boolean,
): void {
  const inherited = new Set(basesOf(tracer, view).flatMap(actionsOf))
  const addAction = (name: string, method: string, path: string, called?: string) => {
    // Only an inherited `partial_update` may fall back to `update`; a class that merely defines
    // `update` itself gets no route for partial changes.
    const own = inherited.has(name) ? answererOf(tracer, view, name) : methodNamed(tracer, view, name)
    if (own || inherited.has(name))
      add(method, path, own ?? view, (reading) => readAction(reading, view, name, own), called)
  }
  for (const { url, actions } of routes ?? [])
    for (const [method, said] of actions ?? [])
      addAction(plainTextOf(said) ?? '', method.toUpperCase(), placeOf(url))
  // Even an empty list of routes replaces the default addresses.
  if (routes) return
  for (const [name, [method, isDetail]] of Object.entries({ ...actionMethods, ...(isBulk && bulkMethods) }))
    addAction(name, method, isDetail ? detail : start, isDetail ? 'detail' : 'list')
}

/** `@action(detail=True, methods=['post'])` */
function addMarkedAction(
  { tracer, view, start, detail, routes, placeOf, add }: PlacedSet,
  method: Located<'function'>,
): void {
  const { code } = method
  const mark = code.marks.find(({ name }) => addsAction(tracer, name, method.scope.module))
  if (!mark) return
  const said = new Map(mark.args.map((one) => [one.name, tracer.evaluate(one.value, view.module.scope)]))
  const methods = itemsOf(said.get('methods')).flatMap((one) => plainTextOf(one) ?? [])
  const name = plainTextOf(said.get('url_path')) ?? code.name
  // The name takes hyphens but the address keeps underscores: `reset_password` is named
  // `reset-password` and sits at `/reset_password`.
  const action = plainTextOf(said.get('url_name')) ?? code.name.replaceAll('_', '-')
  const isDetail = isTrue(said.get('detail')) || mark.name.endsWith('detail_route')
  const place = routes?.find((one) => !one.actions && one.isDetail === isDetail)
  // A custom router without a matching route for marked actions gives this one no address, so it
  // is left out.
  if (routes && !place) return
  const path = place ? placeOf(place.url, name) : `${isDetail ? detail : start}/${name}`
  for (const one of methods.length > 0 ? methods : ['get'])
    add(one.toUpperCase(), path, method, (reading) => readOwn(reading, view, method), action)
  // `@password.mapping.delete` adds a method to the action of that name.
  for (const other of allMethods(tracer, view))
    for (const { name: said } of other.code.marks) {
      // `password.mapping.delete` yields `password` and `delete`. The owner is compared with the
      // function's name, not its `url_path`, and the added method shares the action's address and
      // route name.
      const [owner, , verb] = said.split('.')
      if (owner === code.name && said.startsWith(`${owner}.mapping.`) && verb)
        add(verb.toUpperCase(), path, other, (reading) => readOwn(reading, view, other), action)
    }
}
