import { canonicalJson } from '../../base/canonical-json'
import type { JsonObject } from '../../base/record'
import type { ScanOperation } from '../../codescan/model/records'
import type { Server } from '../../openapi/document'
import { groupBy } from '../../openapi/import/group-by'
import { beginnings } from '../callers/beginnings'
import type { CalledRoute } from '../callers/called-routes'
import type { Callers } from '../callers/callers'
import { type FoundRoute, joinPaths } from '../frameworks/routes'
import type { LanguageId } from '../languages/languages'
import { hasHole, type Module } from '../program/values'

// The base path may be a setting: then it belongs to the server's address, not to each path.

export type BasedRoute = FoundRoute & {
  /** The variable that stands before its path. */
  base?: string
  /** The value of that variable while the setting is unset. */
  usual?: string
}

/** An expression may stand for the rest of the address, and begin with a mark of its own; `join(base, path)` may leave two of one name. */
const leading = /^\/?\^?\u0001([^\u0002]*)\u0002(?:\/?\u0001\1\u0002)*(\/?[^\u0001].*)$/s

/**
 * `app.mount(BASE or '/api', api)` may stand in the code as two ways: where one of them says the whole address, the
 * other, whose beginning is open, says nothing new.
 */
export function withoutTwins(routes: readonly FoundRoute[]): readonly FoundRoute[] {
  const placeOf = ({ route }: FoundRoute) => `${route.method} ${route.line} ${route.module.path}`
  const known = groupBy(
    routes.filter(({ path }) => !hasHole(path)),
    placeOf,
  )
  return routes.filter((route) => {
    const rest = leading.exec(route.path)?.[2]
    return rest === undefined || !known.get(placeOf(route))?.some(({ path }) => path.endsWith(rest))
  })
}

/** Gives the routes of each program its usual base path. */
export function placed(
  routes: readonly FoundRoute[],
  placeOf: (module: Module) => string | undefined,
): readonly BasedRoute[] {
  const modules = new Set(routes.map(({ route }) => route.module))
  const places = new Map([...modules].map((module) => [module, placeOf(module)]))
  // Where some addresses begin with that already, they are whole.
  const whole = new Set(
    routes.flatMap(({ path, router }) => (path.startsWith(`${router.root}/`) ? [router] : [])),
  )
  return routes.map((route) => {
    const { router } = route
    const usual = (whole.has(router) ? '' : router.root) || places.get(route.route.module)
    return usual ? { ...route, base: 'basePath', usual } : route
  })
}

/** Removes the beginning that most addresses share, where it is known only at run time. */
export function withoutBase(routes: readonly BasedRoute[]): readonly BasedRoute[] {
  const starts = routes.map(({ path }) => leading.exec(path))
  const counts = new Map<string, number>()
  for (const start of starts) if (start) counts.set(start[1]!, (counts.get(start[1]!) ?? 0) + 1)
  const [name, count] = [...counts].sort(([, one], [, other]) => other - one)[0] ?? ['', 0]
  const isShared = count >= 5 && count >= routes.length / 2
  const base = name.replace(/\W/g, '') || 'basePath'
  const rest = routes.map((route, index): BasedRoute => {
    const start = isShared && starts[index]?.[1] === name ? starts[index] : undefined
    return start ? { ...route, path: start[2]!.replace(/^(?!\/)/, '/'), base } : route
  })
  const adrift = rest.filter((one) => !one.base && isAdrift(one))
  // No file says where these are mounted: code that can't be followed mounts them.
  const areAdrift = adrift.length >= 5 && adrift.length > routes.length / 2
  return areAdrift
    ? rest.map((one) => (!one.base && isAdrift(one) ? { ...one, base: 'basePath' } : one))
    : rest
}

/** Where callers write a longer address than the code shows, the route is moved there. */
export function whereCalled(
  routes: readonly BasedRoute[],
  callers: Callers,
  language: LanguageId,
  parts: ReadonlySet<string>,
): readonly BasedRoute[] {
  const all = routes.map((route) => {
    const start = leading.exec(route.path)
    // `{id}.callback` is no beginning, but a part of the address.
    const [, name = route.base ?? '', after] = start?.[2]?.startsWith('/') ? start : []
    const isUnknown = after !== undefined
    const path = after ?? route.path
    const called: CalledRoute = {
      path: route.style.forms(path).at(-1)!.path,
      file: route.route.module.path,
      router: isAdrift(route) ? route.router : undefined,
      lacks: isAdrift(route)
        ? 'beginning'
        : isUnknown || (route.base && route.usual === undefined)
          ? 'setting'
          : undefined,
    }
    // `basePath` is a name of our own, for routes without a setting.
    return {
      route,
      path,
      called,
      setting: isAdrift(route) || name === 'basePath' ? undefined : callers.setting(name),
    }
  })
  const starts = beginnings(
    all.map(({ called }) => called),
    callers.calls(language, parts),
    callers.takenAway,
  )
  // What stands before most of them is one thing for all.
  const ofBase = new Map(
    all.flatMap(({ route, called }) => {
      const found = route.base && starts.get(called)
      return found ? [[found.start, found]] : []
    }),
  )
  const [shared, ...others] = ofBase.values()
  return all.map(({ route, path, called, setting }): BasedRoute => {
    const found = starts.get(called) ?? (route.base && others.length === 0 ? shared : undefined)
    if (!found && setting !== undefined) {
      const { base: _, ...rest } = route
      return { ...rest, path: joinPaths(setting, path) }
    }
    // Only its name is known, mostly because a larger setting says it, too.
    if (!found && route.base && route.base !== 'basePath' && callers.ofApi)
      return { ...route, usual: callers.ofApi }
    if (!found) return route
    // A path that begins with its own version is not mounted below another version.
    if (/\/v\d+$/.test(found.start) && /^\/?v\d+(?:\/|$)/.test(path)) return route
    const { base = 'basePath', isAdrift: _, ...rest } = route
    return found.isLikely
      ? { ...rest, path, base, usual: found.start }
      : { ...rest, path: joinPaths(found.start, path) }
  })
}

/** A route below an unknown base path may have the same address as another route, which has it in full. */
export function withoutRepeated(routes: readonly BasedRoute[]): readonly BasedRoute[] {
  const nameOf = (method: string, path: string) => `${method} ${path.replace(/(?<=.)\/+$/, '')}`
  const whole = new Set(routes.flatMap((one) => (one.base ? [] : [nameOf(one.route.method, one.path)])))
  return routes.filter(
    ({ base, usual = '', path, route }) => !base || !whole.has(nameOf(route.method, joinPaths(usual, path))),
  )
}

/** Addresses that are complete: no beginning is missing. */
const isWhole = /^\/(?:api|rest|v\d+)(?:\/|$)/

/** Whether an address may lack its beginning. */
export const isAdrift = (route: FoundRoute): boolean => route.isAdrift === true && !isWhole.test(route.path)

/** The server's URL with the base path as a variable; empty for the root. */
export const serversAt = (base: string, usual = ''): Server[] => [
  { url: `{${base}}`, variables: { [base]: { default: usual } } },
]

/** Said once for all, where it is the same for all. */
export function shareServers(operations: readonly ScanOperation[]): JsonObject {
  const [first] = operations
  const said = canonicalJson(first?.servers)
  if (!first?.servers || operations.some(({ servers }) => canonicalJson(servers) !== said)) return {}
  const { servers } = first
  for (const operation of operations) delete operation.servers
  return { servers }
}
