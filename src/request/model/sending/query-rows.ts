import type { Parameter } from '../../../openapi/document'
import { type ParameterValues, parameterKey } from '../saved-debug-request'
import { queryWithout, typedQuery } from './request-address'

// A query parameter can be typed into the address and into its row. Whoever has typed last is right, and neither says
// anything else than the other.

type Query = ReadonlyMap<string, string | string[]>

export function queryOf(url: string): Query {
  const pairs = new Map<string, string | string[]>()
  for (const [name, value] of new URLSearchParams(`&${typedQuery(url) ?? ''}`)) {
    const before = pairs.get(name)
    pairs.set(name, before === undefined ? value : [before, value].flat())
  }
  return pairs
}

export const isSameQueryValue = (a: unknown, b: unknown): boolean => JSON.stringify(a) === JSON.stringify(b)

/** The rows after the address has changed. Only those that the request has: the rest of a query needs none. */
export function rowsAfterAddress(
  values: ParameterValues,
  parameters: readonly Parameter[],
  url: string,
  urlBefore: string,
): ParameterValues {
  const [now, before] = [queryOf(url), queryOf(urlBefore)]
  const changed: ParameterValues = {}
  const gone = new Set<string>()
  for (const { in: location, name = '' } of parameters) {
    const value = now.get(name)
    if (location !== 'query' || isSameQueryValue(value, before.get(name))) continue
    const key = parameterKey('query', name)
    if (value !== undefined) changed[key] = { value, enabled: true }
    else if (isSameQueryValue(values[key]?.value, before.get(name))) gone.add(key)
  }
  if (Object.keys(changed).length === 0 && gone.size === 0) return values
  return Object.fromEntries(Object.entries({ ...values, ...changed }).filter(([key]) => !gone.has(key)))
}

/** The address after rows have changed: it no longer has what they say otherwise. */
export function addressAfterRows(url: string, values: ParameterValues, before: ParameterValues = {}): string {
  const outdated = [...queryOf(url)].flatMap(([name, typed]) => {
    const entry = values[parameterKey('query', name)]
    if (!entry || entry === before[parameterKey('query', name)]) return []
    return entry.enabled !== false && isSameQueryValue(entry.value, typed) ? [] : [name]
  })
  if (outdated.length === 0) return url
  return url.replace(/\?([^#]*)/, (_, query: string) => {
    const left = queryWithout(query, outdated)
    return left && `?${left}`
  })
}
