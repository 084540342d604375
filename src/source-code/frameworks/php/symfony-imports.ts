import type { Tracing } from '../../program/natives'
import { once } from '../../program/once'
import { joinPaths, type Router } from '../routes'

// `$routes->import('../src/Controller/', 'attribute')->prefix('/api')`: functions, too, name what else has routes.

/** No function itself: a folder of controllers, or a file of settings. */
export interface Imported {
  from: string
  resource: string
  type: string | undefined
  /** The routers that it stands in, the innermost first. */
  within: readonly Router[]
  /** One for each language. */
  prefixes: string[]
}
export const importsOf = once((): Imported[] => [])

/** The same as entries of the files that import them. */
export function importedEntries(tracer: Tracing): Map<string, Record<string, unknown>> {
  const entries = new Map<string, Record<string, unknown>>()
  for (const [index, { from, resource, type, within, prefixes }] of importsOf(tracer).entries()) {
    const start = within.reduce((path, router) => joinPaths(router.prefix, path), '')
    const prefix = Object.fromEntries(prefixes.map((one) => [one, joinPaths(start, one)]))
    const said = { resource, ...(type && { type }), prefix: prefixes.length > 0 ? prefix : start }
    entries.set(from, { ...entries.get(from), [`import ${index}`]: said })
  }
  return entries
}
