import { isRecord, isText, listOf, recordOf } from '../../base/record'
import { tryJson } from '../../base/try-json'
import { formatOperationRef } from '../../openapi/operation-ref'

export interface DiscoveredRoute {
  method: string
  path: string
}

const mostRoutes = 500

/** The routes that a running scan has reported so far: each once, the newest 500. */
export function mergeDiscoveredRoutes(
  routes: readonly DiscoveredRoute[],
  discovered: readonly DiscoveredRoute[],
): DiscoveredRoute[] {
  const all = new Map(routes.map((route) => [formatOperationRef(route.method, route.path), route]))
  for (const { method, path } of discovered) {
    const key = formatOperationRef(method, path)
    if (all.has(key)) continue
    all.set(key, { method: method.toUpperCase(), path })
    if (all.size > mostRoutes) all.delete(all.keys().next().value!)
  }
  return [...all.values()]
}

/** What a running scan tells of the routes that it has found. */
export const readDiscoveredRoutes = (detail = ''): DiscoveredRoute[] =>
  listOf(recordOf(tryJson(detail)).routes).filter(isRoute)

const isRoute = (value: unknown): value is DiscoveredRoute =>
  isRecord(value) && isText(value.method) && isText(value.path)
