import { groupBy } from '../../../openapi/import/group-by'
import type { FoundRoute } from '../frameworks/routes'

/**
 * `func (r Router) GET(path, handler) { r.Group.GET(path, handler); r.Group.HEAD(path, handler) }`: who gives every GET
 * a HEAD says nothing with it that HTTP does not.
 */
export function withoutHeadTwins(routes: readonly FoundRoute[]): readonly FoundRoute[] {
  const got = new Set(routes.flatMap(({ route, path }) => (route.method === 'GET' ? [path] : [])))
  const places = groupBy(routes, ({ route }) => `${route.line} ${route.module.path}`)
  const twins = [...places.values()].flatMap((all) => {
    const heads = all.filter(({ route }) => route.method === 'HEAD')
    const isUsual =
      new Set(heads.map(({ route }) => route.path)).size > 1 &&
      all.every(({ route, path }) => /^(?:GET|HEAD)$/.test(route.method) && got.has(path))
    return isUsual ? heads : []
  })
  const left = new Set(twins)
  return routes.filter((one) => !left.has(one))
}
