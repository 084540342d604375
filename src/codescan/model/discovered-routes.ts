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
