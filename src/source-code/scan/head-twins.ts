import { groupBy } from '../../openapi/import/group-by'
import type { FoundRoute } from '../frameworks/routes'

/**
 * `func (r Router) GET(path, handler) { r.Group.GET(path, handler); r.Group.HEAD(path, handler) }`: where almost every
 * GET has a HEAD, these say no more than HTTP does.
 */
export function withoutHeadTwins(routes: readonly FoundRoute[]): readonly FoundRoute[] {
  const got = new Set(routes.flatMap(({ route, path }) => (route.method === 'GET' ? [path] : [])))
  const heads = routes.filter(({ route, path }) => route.method === 'HEAD' && got.has(path))
  const places = groupBy(heads, ({ route }) => `${route.line} ${route.module.path}`)
  const usual = [...places.values()].filter(
    (all) => new Set(all.map(({ route }) => route.path)).size > 1 && all.length > got.size / 2,
  )
  const left = new Set(usual.flat())
  return routes.filter((one) => !left.has(one))
}
