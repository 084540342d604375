import type { Parameter } from '../../../openapi/document'
import { type ParameterValue, type ParameterValues, parameterKey } from '../saved-debug-request'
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

/** What the row at `turn` of those with one name has of a pair; the last one has all that is left. */
function shareOf(typed: string | string[] | undefined, turn: number, count: number): unknown {
  if (count === 1) return typed
  const items = [typed ?? []].flat().slice(turn - 1, turn === count ? undefined : turn)
  return items.length > 1 ? items : items[0]
}

/** The rows after the address has changed. Only those that the request has: the rest of a query needs none. */
export function rowsAfterAddress(
  values: ParameterValues,
  parameters: readonly Parameter[],
  url: string,
  urlBefore: string,
): ParameterValues {
  const [now, before] = [queryOf(url), queryOf(urlBefore)]
  const rows = parameters.filter(({ in: location }) => location === 'query')
  const changed: ParameterValues = {}
  const gone = new Set<string>()
  for (const name of new Set(rows.map((row) => row.name ?? ''))) {
    if (isSameQueryValue(now.get(name), before.get(name))) continue
    const count = rows.filter((row) => row.name === name).length
    for (let turn = 1; turn <= count; turn++) {
      const key = parameterKey('query', name, turn)
      const value = shareOf(now.get(name), turn, count)
      if (value !== undefined) changed[key] = { value, enabled: true }
      else if (isSameQueryValue(values[key]?.value, shareOf(before.get(name), turn, count))) gone.add(key)
    }
  }
  if (Object.keys(changed).length === 0 && gone.size === 0) return values
  return Object.fromEntries(Object.entries({ ...values, ...changed }).filter(([key]) => !gone.has(key)))
}

/** The entries of all rows with one name, in their order. */
function entriesOf(values: ParameterValues, name: string): ParameterValue[] {
  const entries: ParameterValue[] = []
  for (let turn = 1; ; turn++) {
    const entry = values[parameterKey('query', name, turn)]
    if (!entry) return entries
    entries.push(entry)
  }
}

/** The address after rows have changed: it no longer has what they say otherwise. */
export function addressAfterRows(url: string, values: ParameterValues, before: ParameterValues = {}): string {
  const outdated = [...queryOf(url)].flatMap(([name, typed]) => {
    const entries = entriesOf(values, name)
    const old = entriesOf(before, name)
    if (entries.every((entry, place) => entry === old[place]) && entries.length === old.length) return []
    const said = entries.filter(({ enabled }) => enabled !== false).flatMap(({ value }) => value)
    return isSameQueryValue(said, [typed].flat()) ? [] : [name]
  })
  if (outdated.length === 0) return url
  return url.replace(/\?([^#]*)/, (_, query: string) => {
    const left = queryWithout(query, outdated)
    return left && `?${left}`
  })
}
