/*
 * Turns Django's declarations of addresses into values that can be carried through lists, and its
 * two ways of writing a path into one. A call of `path`, `include` or a router yields an `outside`
 * value whose `path` tells its kind and whose `data` holds what was declared. No route is made
 * here: whoever walks the lists later reads that `data`. The modules that `include` has named are
 * remembered in the tracer's `found`.
 */
import type { Native, Tracing } from '../program/natives'
import { itemsOf, type Module, oneOf, outside, pathIn, textOf, unknown, type Value } from '../program/values'
import { each } from '../types/basics'
import { angles, type PathStyle } from './path-styles'

const simple = angles()
/** `path('<int:id>/')` and `re_path(r'^(?P<id>\\d+)/$')` */
export const style: PathStyle = {
  isStrict: true,
  // For `^(?P<id>\d+)/$` the group becomes `<int:id>`, then the anchors go, which leaves
  // `<int:id>/`. A group may hold one level of brackets within it, and an optional slash at the
  // end counts as there.
  forms: (path) =>
    simple.forms(
      path
        .replace(/\(\?P<(\w+)>((?:[^()]|\([^()]*\))*)\)/g, (_, name: string, rule: string) =>
          /^(?:\\d|\[0-9\])/.test(rule) ? `<int:${name}>` : `<${name}>`,
        )
        .replace(/\/\?(?=\$?$)/, '/')
        .replace(/[\^$]|\\(?=\W)/g, ''),
    ),
}

/** What `path()` makes: it is put into a list first, and the list into others. */
export interface Listed {
  path: string
  handler: Value
  line: number
  module: Module
}

const listed: Native = ({ args, named, line, module }) =>
  outside('django.path', {
    data: {
      path: pathIn(args[0] ?? named.get('route')),
      handler: args[1] ?? named.get('view') ?? unknown,
      line,
      module,
    } satisfies Listed,
  })

/** Names another list of paths: by its module, by itself, or with the name of its application. */
const include: Native = ({ tracer, args, module }) => {
  // Of `include(('shop.urls', 'shop'))` the first item is meant, while in `include([path(…)])` the
  // whole list is.
  const first = oneOf(args[0])
  const one =
    first.is === 'list' && (first.items[0]?.is === 'text' || first.items[0]?.is === 'list')
      ? first.items[0]
      : first
  const name = textOf(one)
  const other = name === undefined ? undefined : tracer.names.moduleAt(name, module)
  // What names no known module is handed on as it is, so a list written in place is kept.
  if (!other) return outside('django.include', { data: one })
  included(tracer).add(other)
  return outside('django.include', { data: tracer.names.exported(other, 'urlpatterns', 'value') ?? unknown })
}

/**
 * Made at the first call and shared by all who hold the same tracer, so a module added to it is
 * seen by the others.
 */
export const included = ({ found }: Tracing): Set<Module> => {
  const known = found.get('django included') as Set<Module> | undefined
  if (known) return known
  const made = new Set<Module>()
  found.set('django included', made)
  return made
}

/** What a router knows: `router.register('users', UserViewSet)`. */
export interface ViewSets {
  entries: { prefix: string; views: Value; line: number; module: Module }[]
  /** What stands before all of them, from one router within another. */
  before: string
}

/** What was registered with routers of other packages, which are used like those of the framework. */
const foreign = new WeakMap<Value, ViewSets>()

/**
 * The `()` of a call is cut off first, and the capital letter counts: `BulkRouter()` is one,
 * `router` is not.
 */
const isRouter = (value: Value): boolean => {
  const type = value.is === 'object' ? value.type?.type : undefined
  const name =
    value.is === 'outside' ? value.path.replace(/\(\)$/, '') : type?.is === 'named' ? type.name : ''
  return /Router$/.test(name)
}

export function viewSetsOf(value: Value | undefined): ViewSets | undefined {
  const one = oneOf(value)
  if (one.is === 'outside' && one.path === 'django.router') return one.data as ViewSets
  // `router.urls`
  if (one.is === 'outside' && /(?:^|\.)urls$/.test(one.path)) return viewSetsOf(one.self)
  // Such a router brings no `data` of ours, so its entries are kept by the identity of the value:
  // every `register` on it has to meet the same object.
  if (!isRouter(one)) return undefined
  const known = foreign.get(one) ?? { entries: [], before: '' }
  foreign.set(one, known)
  return known
}

const router = (before = ''): Value =>
  outside('django.router', { data: { entries: [], before } satisfies ViewSets })

/** `NestedSimpleRouter(router, 'users', lookup='user')` */
const nested: Native = ({ args, named }) => {
  // With `'users'` and `lookup='user'`, all that is registered here stands below
  // `users/<user_pk>/`.
  const lookup = textOf(named.get('lookup') ?? args[2]) ?? 'nested_1'
  return router(`${viewSetsOf(args[0])?.before ?? ''}${pathIn(args[1])}/<${lookup}_pk>/`)
}

const register: Native = ({ self, args, named, line, module }) => {
  const found = viewSetsOf(self)
  if (!found) return unknown
  const own = pathIn(args[0] ?? named.get('prefix'))
  const views = args[1] ?? named.get('viewset') ?? unknown
  // Some routers give back what others can be registered below.
  const above = itemsOf(named.get('parents_query_lookups')).map((one) => `<parent_lookup_${textOf(one)}>`)
  // After `register('users', …)` the inner router has `users/<?>/` before it. A `register('books',
  // …, parents_query_lookups=['user'])` on that fills the gap and adds
  // `users/<parent_lookup_user>/books`. Gaps are filled from left to right, and those without a
  // name become `<id>`.
  const before = found.before.replace(/<\?>/g, () => above.shift() ?? '<id>')
  found.entries.push({ prefix: `${before}${own}`, views, line, module })
  // The inner router shares the array of entries, so the outermost one knows all of them. It keeps
  // its gaps open, since each call names its parents anew.
  const inner: ViewSets = { entries: found.entries, before: `${found.before}${own}/<?>/` }
  return outside('django.router', { data: inner })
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
  ...Object.fromEntries(routers.flatMap((name) => [name, `${name}.new`].map((one) => [one, () => router()]))),
  ...each(
    'rest_framework_nested.routers.NestedDefaultRouter rest_framework_nested.routers.NestedSimpleRouter',
    nested,
  ),
  ...each('django.router.register any.register', register),
}
