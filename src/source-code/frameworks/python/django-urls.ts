import type { Call, Native, Tracing } from '../../program/natives'
import { once } from '../../program/once'
import {
  allOf,
  endsInHole,
  isFalse,
  isTrue,
  itemsOf,
  list,
  type Module,
  membersOf,
  oneOf,
  outside,
  pathIn,
  plainTextOf,
  textOf,
  unknown,
  type Value,
} from '../../program/values'
import { each } from '../../types/basics'
import { angles, type PathStyle } from '../path-styles'
import { joinPaths } from '../routes'
import { attribute, type View } from './django-classes'
import { answering, pathsOfPackage } from './django-packages'
import { pathsOfPattern } from './django-patterns'

const simple = angles()

/** `path('<int:id>/')` and `re_path(r'^(?P<id>\\d+)/$')` */
export const style: PathStyle = {
  isStrict: true,
  forms: (path) => pathsOfPattern(path).flatMap(simple.forms),
}

/** Between the parts of an address stands only what the program puts there. An unknown part is taken to end with a slash. */
export const after = (before: string, path: string): string =>
  /[^/]$/.test(before) && !endsInHole(before) ? before + path : joinPaths(before, path)

/** What `path()` makes: it is put into a list first, and the list into others. */
export interface Listed {
  path: string
  handler: Value
  /** What the view is handed beside the request: some get their functions by method. */
  extra?: Value | undefined
  name?: string | undefined
  line: number
  module: Module
}

const listed: Native = ({ args, named, line, module }) =>
  outside('django.path', {
    data: {
      path: pathIn(args[0] ?? named.get('route')),
      handler: args[1] ?? named.get('view') ?? unknown,
      extra: args[2] ?? named.get('kwargs'),
      name: plainTextOf(args[3] ?? named.get('name')),
      line,
      module,
    } satisfies Listed,
  })

/** The framework gives the names of an application beside its paths: `paths, app_name, namespace = include(…)`. */
const withNames = (paths: Value = unknown, space?: Value): Value =>
  list([outside('django.include', { data: paths, ...(space && { args: [space] }) })])

/** Names another list of paths: by its module, by itself, or with the name of its application. */
const include: Native = ({ tracer, args, named, module, line }) => {
  const first = oneOf(args[0])
  // `include((paths, 'shop'))`
  const space = args[1] ?? named.get('namespace') ?? (first.is === 'list' ? first.items[1] : undefined)
  const one =
    first.is === 'list' && /^(?:text|list|module)$/.test(first.items[0]?.is ?? '') ? first.items[0]! : first
  const name = textOf(one)
  // Where only the running program knows which of several it is, one of them is a file.
  const names = first === one ? allOf(args[0]).flatMap((each) => textOf(each) ?? []) : [name ?? '']
  const other =
    one.is === 'module'
      ? one.modules[0]
      : names.flatMap((each) => (each ? (tracer.names.moduleAt(each, module) ?? []) : []))[0]
  if (other) {
    included(tracer).add(other)
    const paths = tracer.names.exported(other, 'urlpatterns', 'value')
    return withNames(paths, space ?? tracer.names.exported(other, 'app_name', 'value'))
  }
  // `include(djoser.urls)`
  const called = name ?? (one.is === 'outside' ? one.path : '')
  const listedAt = (path: string, handler: Value) =>
    outside('django.path', { data: { path, handler, line, module } satisfies Listed })
  const paths = [
    ...pathsOfPackage(called).map((one) => listedAt(one.path, outside(answering, { data: one }))),
    ...(called === 'allauth.urls' ? ownProviders(tracer).map((one) => listedAt('', one)) : []),
  ]
  return withNames(paths.length > 0 ? list(paths) : one, space)
}

/** The package looks for `provider_classes` in all applications, and takes in the addresses beside them. */
const ownProviders = (tracer: Tracing): Value[] =>
  tracer.program.paths.flatMap((path) => {
    const isOne =
      /(?:^|\/)provider\.py$/.test(path) &&
      /^provider_classes\b/m.test(tracer.program.excerpt(path, 1, Number.POSITIVE_INFINITY))
    const other = isOne && tracer.program.module(path.replace(/provider\.py$/, 'urls.py'))
    if (!other) return []
    included(tracer).add(other)
    return [withNames(tracer.names.exported(other, 'urlpatterns', 'value'))]
  })

/** `i18n_patterns(path('about/', about))`: the language comes first, unless the usual one has no name there. */
const translated: Native = ({ args, named, line, module }) => {
  const isSilent = isFalse(named.get('prefix_default_language'))
  const data: Listed = { path: isSilent ? '' : '<str:language_code>/', handler: list(args), line, module }
  return list([outside('django.path', { data })])
}

/** `patterns('shop.views', url(…))`, as Django had it before version 1.10 */
const patterns: Native = ({ args }) => list(args.slice(1))

export const included = once((): Set<Module> => {
  const made = new Set<Module>()
  return made
})

/** The files that register sets of views which can't be found, and where. */
export const lostViewSets = once((): Map<string, number> => new Map())

/** What a router knows: `router.register('users', UserViewSet)`. */
export interface ViewSets {
  entries: {
    prefix: string
    views: Value
    line: number
    module: Module
    /** What the names of its addresses begin with, if that is said. */
    name?: string
    above?: ReadonlyMap<string, View>
  }[]
  /** What stands before all of them, from one router within another. */
  before: string
  /** The sets whose things the variables in there find, by their names. */
  above?: ReadonlyMap<string, View>
  /** The same, while others have yet to name the variables. */
  outer?: readonly Value[]
  /** What stands at the end of each address. */
  end: string
  /** Those of a class that says itself where things stand. */
  routes?: OwnRoute[]
  /** Its lists take changes of many things at once. */
  isBulk?: boolean
}

/** `Route(url=r'^{prefix}{trailing_slash}$', mapping={'get': 'retrieve'}, detail=True)` */
export interface OwnRoute {
  url: string
  /** Actions by their methods; without any it is the place of those that views add. */
  actions?: ReadonlyMap<string, Value>
  isDetail: boolean
}

const ownRoute = 'django.ownRoute'

/** @param isOfOne what the name of an old one says: `DynamicDetailRoute(url=r'^{prefix}/{methodname}/$')` */
const routeOf =
  (isOfOne = false): Native =>
  ({ args, named }) => {
    const actions = named.get('mapping')
    const url = textOf(named.get('url') ?? args[0]) ?? ''
    return outside(ownRoute, {
      data: {
        url: url.replace(/^\^|\{trailing_slash\}|\/?\$$/g, '').replace('{methodname}', '{url_path}'),
        isDetail: isOfOne || isTrue(named.get('detail')),
        ...(actions && { actions: membersOf(actions) }),
      } satisfies OwnRoute,
    })
  }

/** What the class of a router says of all that is registered with it. */
function noteClass(tracer: Tracing, self: Value | undefined, found: ViewSets, module: Module): void {
  const called = oneOf(self)
  // `super().register(…)` within a router of the program's own
  const one = called.is === 'outside' && called.path === 'super' ? oneOf(called.self) : called
  const type = one.is === 'object' ? one.type?.type : undefined
  const meaning = one.is === 'object' && one.type ? tracer.meanings.of(one.type) : undefined
  const hasOwn = meaning?.is === 'defined' && JSON.stringify(meaning.code.methods).includes('"bulk_')
  found.isBulk ||=
    hasOwn || /Bulk/.test(type?.is === 'named' ? type.name : one.is === 'outside' ? one.path : '')
  const own = type ? itemsOf(tracer.member(one, 'routes', module)) : []
  const routes = own.flatMap((each) =>
    each.is === 'outside' && each.path === ownRoute ? (each.data as OwnRoute) : [],
  )
  // Those that it makes of the usual ones stand where these do.
  if (routes.length > 0 && routes.every(({ url }) => url.includes('{'))) found.routes ??= routes
}

/** What was registered with routers of other packages, which are used like those of the framework. */
const foreign = new WeakMap<Value, ViewSets>()

const isRouter = (value: Value): boolean => {
  const type = value.is === 'object' ? value.type?.type : undefined
  const name =
    value.is === 'outside' ? value.path.replace(/\(\)$/, '') : type?.is === 'named' ? type.name : ''
  return /Router$/.test(name)
}

export function viewSetsOf(value: Value | undefined): ViewSets | undefined {
  const one = oneOf(value)
  if (one.is === 'outside' && one.path === 'django.router') return one.data as ViewSets
  // `router.urls`, and `super().urls` within a router of the program's own
  if (one.is === 'outside' && /(?:^|\.)urls$|^super$/.test(one.path)) return viewSetsOf(one.self)
  // `class ShopRouter(DefaultRouter)` is the one that it builds on.
  const above = one.is === 'object' ? oneOf(one.members.get('super')) : unknown
  if (above.is === 'outside' && above.path === 'django.router') return above.data as ViewSets
  if (!isRouter(one)) return undefined
  const known = foreign.get(one) ?? { entries: [], before: '', end: '/' }
  foreign.set(one, known)
  return known
}

const router = ({ named }: Call, before = '', above?: ViewSets['above']): Value => {
  const end = isFalse(named.get('trailing_slash')) ? '' : '/'
  return outside('django.router', {
    data: { entries: [], before, end, ...(above && { above }) } satisfies ViewSets,
  })
}

/** By what a set of views finds one of its things, as its address calls it. */
export const lookupOf = (tracer: Tracing, view: View): string =>
  plainTextOf(attribute(tracer, view, 'lookup_url_kwarg') ?? attribute(tracer, view, 'lookup_field')) ?? 'pk'

/** `NestedSimpleRouter(router, 'users', lookup='user')` */
const nested: Native = (call) => {
  const { args, named } = call
  const lookup = textOf(named.get('lookup') ?? args[2]) ?? 'nested_1'
  const outer = viewSetsOf(args[0])
  const prefix = pathIn(args[1])
  const view = oneOf(outer?.entries.find((one) => one.prefix.endsWith(prefix))?.views)
  const name = `${lookup}_${view.is === 'type' ? lookupOf(call.tracer, view) : 'pk'}`
  const above = new Map([...(outer?.above ?? []), ...(view.is === 'type' ? [[name, view] as const] : [])])
  return router(call, `${outer?.before ?? ''}${prefix}/<${name}>/`, above)
}

const register: Native = ({ tracer, self, args, named, line, module }) => {
  const found = viewSetsOf(self)
  if (!found) return unknown
  noteClass(tracer, self, found, module)
  const own = pathIn(args[0] ?? named.get('prefix'))
  const views = args[1] ?? named.get('viewset') ?? unknown
  // Some routers give back what others can be registered below.
  const above = itemsOf(named.get('parents_query_lookups') ?? args[3]).map(
    (one) => `<parent_lookup_${textOf(one)}>`,
  )
  const outer = found.outer ?? []
  const keys = above.flatMap((name, at): [string, View][] => {
    const set = oneOf(outer[at])
    return set.is === 'type' ? [[name.slice(1, -1), set]] : []
  })
  const before = found.before.replace(/<\?>/g, () => above.shift() ?? '<id>')
  const name = plainTextOf(args[2] ?? named.get('basename') ?? named.get('base_name'))
  found.entries.push({
    ...{ prefix: `${before}${own}`, views, line, module, above: new Map(keys) },
    ...(name !== undefined && { name }),
  })
  const inner: ViewSets = { ...found, before: `${found.before}${own}/<?>/`, outer: [...outer, views] }
  return outside('django.router', { data: inner })
}

/** `router.registry.extend(others.registry)` */
const extended: Native = ({ self, args }) => {
  const [own, other] = [self, args[0]].map((one) =>
    one?.is === 'outside' ? viewSetsOf(one.self) : undefined,
  )
  if (!own || !other) return undefined
  own.entries.push(...other.entries)
  return unknown
}

/** `self.registry.append((prefix, viewset, basename))`, where a router registers in a way of its own. */
const appended: Native = (call) => {
  const router = call.self?.is === 'outside' ? call.self.self : undefined
  return viewSetsOf(router) && register({ ...call, self: router, args: itemsOf(call.args[0]) })
}

const routers = 'DefaultRouter SimpleRouter ExtendedDefaultRouter ExtendedSimpleRouter'
  .split(' ')
  .flatMap((name) =>
    ['rest_framework', 'rest_framework_nested', 'rest_framework_extensions'].map(
      (one) => `${one}.routers.${name}`,
    ),
  )

export const urlCalls: Record<string, Native> = {
  ...each('django.urls.path django.urls.re_path django.conf.urls.url django.conf.urls.re_path', listed),
  ...each('django.urls.include django.conf.urls.include', include),
  'django.conf.urls.i18n.i18n_patterns': translated,
  'django.conf.urls.patterns': patterns,
  // That of a router of the program's own class has no more than its name.
  ...each('django.router.registry.extend registry.extend', extended),
  ...each('django.router.registry.append registry.append', appended),
  ...Object.fromEntries(routers.map((name) => [name, (call: Call) => router(call)])),
  ...each(
    'rest_framework_nested.routers.NestedDefaultRouter rest_framework_nested.routers.NestedSimpleRouter',
    nested,
  ),
  ...each('django.router.register any.register', register),
  ...each(
    'rest_framework.routers.Route rest_framework.routers.DynamicRoute rest_framework.routers.DynamicListRoute',
    routeOf(),
  ),
  'rest_framework.routers.DynamicDetailRoute': routeOf(true),
}
