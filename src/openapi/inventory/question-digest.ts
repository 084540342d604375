import { mentionedRefs } from '../operation-ref'
import type { ApiInventory, InventoryEndpoint } from './api-inventory'
import { writeDigest } from './digest'
import { findEndpointCandidates } from './match-endpoint'

/** What people say for a method. */
const verbs: Readonly<Record<string, string>> = {
  ...{ create: 'POST', add: 'POST', new: 'POST', submit: 'POST' },
  ...{ list: 'GET', get: 'GET', show: 'GET', read: 'GET', fetch: 'GET', find: 'GET', see: 'GET' },
  ...{ update: 'PATCH', change: 'PATCH', edit: 'PATCH', modify: 'PATCH', replace: 'PUT', set: 'PUT' },
  ...{ delete: 'DELETE', remove: 'DELETE', drop: 'DELETE' },
}

/** "listUserRepos" as " list user repos": each word begins behind a blank. */
const spoken = (text: string): string =>
  ` ${text
    .replace(/([a-z\d])([A-Z])/g, '$1 $2')
    .replace(/[\x00-/:-@[-`{-\x7f]+/g, ' ')
    .toLowerCase()}`

/** How all forms of a word begin: "repositor" for one repository and for many. */
const stemOf = (word: string): string => (word.length > 3 ? word.replace(/(?:ies|y|s)$/, '') : word)

/**
 * The inventory as JSON for a model, with the endpoints that a question is about: a large document has far more than
 * fit into it.
 */
export function digestFor(inventory: ApiInventory, question: string): string {
  const { endpoints } = inventory
  const scores = new Map<InventoryEndpoint, number>()
  const credit = (endpoint: InventoryEndpoint | undefined, score: number) =>
    endpoint && scores.set(endpoint, (scores.get(endpoint) ?? 0) + score)

  // "to" and "in" begin too many others; but two signs are a word in Chinese.
  const asked = new Set(
    spoken(question)
      .match(/[a-z\d]{3,}|[^\x00-\x7f]{2,}/g)
      ?.slice(0, mostWords),
  )
  const methods = new Set([...asked].map((word) => verbs[word]))
  const texts = endpoints.map(({ path, operationId = '', summary = '', tags }) =>
    spoken([path, operationId, summary, ...tags].join(' ')),
  )
  for (const stem of new Set([...asked].map(stemOf))) {
    const holders = endpoints.filter((_, index) => texts[index]!.includes(` ${stem}`))
    // A word that most endpoints have tells little.
    for (const endpoint of holders) credit(endpoint, Math.log(1 + endpoints.length / holders.length))
  }
  endpoints.forEach((endpoint, index) => {
    // Of two that have the same words, the one with fewer others is meant.
    const weight = (methods.has(endpoint.method) ? 1.3 : 1) / (80 + texts[index]!.length)
    scores.set(endpoint, (scores.get(endpoint) ?? 0) * weight)
  })

  const byId = new Map(endpoints.map((endpoint) => [endpoint.id, endpoint]))
  let searches = 0
  for (const ref of mentionsIn(question)) {
    const exact = byId.get(ref)
    if (exact) credit(exact, 10)
    else if (searches++ < mostSearches) {
      for (const { id, score } of findEndpointCandidates(inventory, ref)) credit(byId.get(id), 10 * score)
    }
  }
  return writeDigest(
    inventory,
    endpoints.toSorted((one, other) => scores.get(other)! - scores.get(one)!),
  )
}

/** Of a question; what is longer has something pasted into it. */
const mostWords = 60
const mostSearches = 5

/** "GET /pets" and "/pets" as they stand in a text. */
function mentionsIn(text: string): string[] {
  const refs = mentionedRefs(text)
  const paths = text.match(/(?<=^|[\s"'`(])\/[\w{}/-]+/g) ?? []
  return [...refs, ...paths.filter((path) => !refs.some((ref) => ref.endsWith(` ${path}`)))]
}
