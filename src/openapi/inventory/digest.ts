import { clipped } from '../../base/clipped'
import { fromMembers } from '../../base/members'
import type { ApiInventory, InventoryEndpoint } from './api-inventory'
import { firstPlainSegment } from './endpoint-path'

const mostEndpoints = 80
/** No document, however it names things, makes a longer digest than this by much. */
const longestDigest = 40_000

/** The endpoints by their first tag, else by what their path is about, in the order of the document. */
export function groupEndpointsByResource(
  endpoints: readonly InventoryEndpoint[],
): Map<string, InventoryEndpoint[]> {
  const groups = new Map<string, InventoryEndpoint[]>()
  for (const endpoint of endpoints) {
    const name = endpoint.tags[0] || firstPlainSegment(endpoint.path) || 'General'
    const group = groups.get(name)
    if (group) group.push(endpoint)
    else groups.set(name, [endpoint])
  }
  return groups
}

/** "POST /orders — Create order [auth,body]" */
export function lineOf({ id, summary, secured, hasRequestBody, protocol }: InventoryEndpoint): string {
  const flags = [secured && 'auth', hasRequestBody && 'body', protocol !== 'http' && protocol].filter(Boolean)
  return `${id}${summary ? ` — ${summary}` : ''}${flags.length > 0 ? ` [${flags.join()}]` : ''}`
}

/** As many from the start as have room. */
function fitting<Item>(items: readonly Item[], characters: number, lengthOf: (item: Item) => number): Item[] {
  let left = characters
  const end = items.findIndex((item) => {
    left -= lengthOf(item)
    return left < 0
  })
  return items.slice(0, end < 0 ? undefined : end)
}

/** @param wanted the endpoints to list, the most important first */
export function writeDigest(
  inventory: Omit<ApiInventory, 'digest'>,
  wanted: readonly InventoryEndpoint[] = inventory.endpoints,
): string {
  const { title, version, endpointCount, schemaCount, protocols, securitySchemes, endpoints } = inventory
  const listed = new Set(
    fitting(wanted.slice(0, mostEndpoints), longestDigest, (endpoint) => lineOf(endpoint).length),
  )
  const groups = groupEndpointsByResource(endpoints.filter((endpoint) => listed.has(endpoint)))
  const short = (names: string[]) =>
    fitting(
      names.map((name) => clipped(name, 80)),
      2000,
      (name) => name.length,
    )
  return JSON.stringify({
    title,
    version,
    endpointCount,
    schemaCount,
    protocols: short(protocols),
    auth: short(securitySchemes),
    groups: fromMembers([...groups].map(([name, group]) => [clipped(name, 80), group.map(lineOf)])),
    truncated: endpointCount - listed.size,
  })
}
