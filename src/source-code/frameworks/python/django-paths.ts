/*
 * Turns the `urlpatterns` lists of modules into routes. `readAll` chooses the lists to start from
 * by comparing the sets of parts that `partsOf` collects, so that paths reached through several
 * lists are not read again from each. `addPaths` then walks every chosen list recursively,
 * carrying down the path prefix, the name spaces and the lists it is already inside, and hands
 * views and view sets to the router.
 */
import type { Tracing } from '../../program/natives'
import {
  allOf,
  itemsOf,
  list,
  type Module,
  membersOf,
  type Outside,
  oneOf,
  plainTextOf,
  type Value,
} from '../../program/values'
import { type Router, Routers, routerIn } from '../routes'
import { placeControllers } from './django-ninja'
import { verbs } from './django-ready'
import { isInSettings } from './django-settings'
import { after, included, type Listed, style, viewSetsOf } from './django-urls'
import { addViewSets } from './django-view-sets'
import { addView } from './django-views'
import { naming } from './route-names'

// The lists of paths that a program is made of.

export function readAll(tracer: Tracing, modules: readonly Module[]): void {
  placeControllers({ tracer })
  const router = Routers.of(tracer).make(style, true)
  const lists = modules.flatMap((module) => {
    const paths = module.scope.names.get('urlpatterns')
    return paths && !included(tracer).has(module) ? [{ module, paths, all: partsOf(paths) }] : []
  })
  const roots = lists.filter(({ module }) => isInSettings(tracer, module))
  for (const one of lists) {
    const { paths, all } = one
    // A test project puts the same parts elsewhere.
    const isOther = !roots.includes(one) && roots.some((root) => [...all].some((part) => root.all.has(part)))
    if (isOther) continue
    // A list that is part of another is read there, whether that includes it or takes its paths: `[*users, *books]`.
    const isPart = lists.some(
      (other) => other.all.size > all.size && [...all].every((one) => other.all.has(one)),
    )
    // The other list has to be strictly larger, so two lists with equal parts don't rule each
    // other out. Of a list with parts {a, b} and one with {a, b, c}, only the second is read.
    if (!isPart) addPaths(tracer, router, '', paths, [])
  }
}

/** The things in a list; `format_suffix_patterns([…])` and its like leave them what they are. */
function listedIn(value: Value): Value[] {
  if (value.is === 'list') return value.items.flatMap((one) => (isAround(one) ? listedIn(one) : [one]))
  // Of a wrapper's arguments only the lists are opened: `format_suffix_patterns([a, b])` gives a
  // and b.
  return isAround(value) ? value.args!.flatMap((one) => (one.is === 'list' ? listedIn(one) : [])) : [value]
}

const isAround = (value: Value): value is Outside =>
  value.is === 'outside' && value.data === undefined && value.args?.some(({ is }) => is === 'list') === true

/** A thing of the program's own may put its decorators around all paths that it holds. */
const heldIn = (one: Value): Outside[] =>
  one.is === 'object'
    ? [...one.members.values()]
        .flatMap(allOf)
        .flatMap((part) => (part.is === 'list' ? part.items : [part]))
        .filter(
          (part): part is Outside => part.is === 'outside' && /^django\.(?:include|path)$/.test(part.path),
        )
    : []

/** All that a list of paths leads to. */
function partsOf(value: Value | undefined, found = new Set<unknown>()): Set<unknown> {
  for (const one of allOf(value).flatMap(listedIn)) {
    for (const part of heldIn(one)) partsOf(part, found)
    if (one.is !== 'outside' || !one.data || found.has(one.data)) continue
    // An include is not a part itself; the paths within it are what lists are compared by. A path
    // is noted before its handler is followed, so one that leads back to itself ends here.
    if (one.path !== 'django.include') found.add(one.data)
    if (one.path === 'django.include') partsOf(one.data as Value, found)
    if (one.path === 'django.path') partsOf((one.data as Listed).handler, found)
  }
  return found
}

function addPaths(
  tracer: Tracing,
  router: Router,
  before: string,
  paths: Value | undefined,
  within: readonly Value[],
  spaces: readonly string[] = [],
): void {
  // Only the lists on the way down are checked, not all that were ever read: a circle ends, while
  // one list may still be placed under two prefixes.
  if (!paths || within.includes(paths)) return
  for (const one of allOf(paths).flatMap(listedIn).flatMap(allOf)) {
    const held = heldIn(one)
    if (held.length > 0) {
      const inner = Routers.of(tracer).make(style)
      inner.guard([...membersOf(one).values()].flatMap((part) => [part, ...itemsOf(part)]))
      router.add({ is: 'router', path: before, router: inner })
      // The prefix is empty because the inner router already stands at `before`; passing it again
      // would double it. The guards on that router cover the paths added here.
      addPaths(tracer, inner, '', list(held), [...within, paths], spaces)
    }
    if (one.is !== 'outside') continue
    const registered = viewSetsOf(one)
    if (registered) addViewSets(tracer, router, before, registered, spaces)
    else if (one.path === 'django.include') {
      // An include named `shop` inside one named `api` passes on `['api', 'shop']`; an unnamed one
      // passes on the spaces unchanged.
      const space = plainTextOf(one.args?.[0])
      const inner = space ? [...spaces, space] : spaces
      addPaths(tracer, router, before, one.data as Value, [...within, paths], inner)
    } else if (one.path === 'django.path') {
      const { path, handler, extra, name, line, module } = one.data as Listed
      const whole = after(before, path)
      // Only keys that are HTTP verbs make a table of methods. Other extra arguments leave `own`
      // empty, and the path is read as a usual one.
      const own = [...membersOf(extra)].filter(([name]) => verbs.includes(name.toLowerCase()))
      // `path('users', dispatch, {'GET': get_users, 'POST': (add_user, {'anonymous'})})`
      if (own.length > 0) {
        for (const [method, said] of own) {
          // In `(add_user, {'anonymous'})` the first item is the view; a value that holds no items
          // is the view itself.
          const view = oneOf(itemsOf(said)[0] ?? said)
          addView(tracer, router, whole, view, line, module, method.toUpperCase())
        }
        continue
      }
      const inner = oneOf(handler)
      // `path('api/', api.urls)`, where others have put their routes.
      const placed = routerIn(inner.is === 'outside' && inner.path.endsWith('.urls') ? inner.self : inner)
      if (placed) {
        router.add({ is: 'router', path: whole, router: placed })
        continue
      }
      if (viewSetsOf(inner) || inner.is === 'list') {
        addPaths(tracer, router, whole, inner, [...within, paths], spaces)
      } else
        naming(router, { name, spaces }, () =>
          addView(tracer, router, whole, inner, line, module, undefined, extra !== undefined),
        )
    }
  }
}
