import { mentionedRefs } from '../operation-ref'
import type { ApiInventory, InventoryEndpoint } from './api-inventory'
import { writeDigest } from './digest'
import { findEndpointCandidates } from './match-endpoint'

/** What people say for a method. */
const verbs = {
  POST: 'create add new submit',
  GET: 'list get show read fetch find see',
  PATCH: 'update change edit modify',
  PUT: 'replace set',
  DELETE: 'delete remove drop',
}
const methodOf = new Map(
  Object.entries(verbs).flatMap(([method, words]) => words.split(' ').map((word) => [word, method] as const)),
)

/** "listUserRepos" as " list user repos": each word begins behind a blank. */
const spoken = (text: string): string =>
  ` ${text
    .replace(/([a-z\d])([A-Z])/g, '$1 $2')
    .replace(/[\x00-/:-@[-`{-\x7f]+/g, ' ')
    .toLowerCase()}`

/** How all forms of a word begin: "repositor" for one repository and for many. */
const stemOf = (word: string): string => (word.length > 3 ? word.replace(/(?:ies|y|s)$/, '') : word)

/** Chinese, Japanese and Korean run words together: most have two signs, so every two are looked for. */
const pairsIn = (text: string): string[] =>
  Array.from(text.matchAll(/(?=([\u3040-\u30ff\u3400-\u9fff\uac00-\ud7af]{2}))/g), ([, pair]) => pair!)

/**
 * The inventory as JSON for a model, with the endpoints that a question is about: a large document has far more than
 * fit into it.
 */
export const digestFor = (inventory: ApiInventory, question: string): string =>
  writeDigest(inventory, endpointsFor(inventory, question))

/** All endpoints, those first that a question is most about. */
export const endpointsFor = (inventory: ApiInventory, question: string): InventoryEndpoint[] =>
  ranked(inventory, question).map(({ endpoint }) => endpoint)

/** Only those that have something of the question, the best first. */
export const findEndpoints = (inventory: ApiInventory, question: string): InventoryEndpoint[] =>
  ranked(inventory, question).flatMap(({ endpoint, score }) => (score > 0 ? endpoint : []))

function ranked(inventory: ApiInventory, question: string): { endpoint: InventoryEndpoint; score: number }[] {
  const { endpoints } = inventory
  const texts = endpoints.map(({ path, operationId = '', summary = '', tags }) =>
    spoken(`${path} ${operationId} ${summary} ${tags.join(' ')}`),
  )
  const scores = endpoints.map(() => 0)
  // "to" and "in" begin too many other words.
  const words =
    spoken(question)
      .match(/[a-z\d]{3,}|[^\x00-\x7f]{2,}/g)
      ?.slice(0, mostWords) ?? []
  const asked = [...words.map((word) => ` ${stemOf(word)}`), ...pairsIn(question).slice(0, mostWords)]
  for (const piece of new Set(asked)) {
    const holders = [...texts.keys()].filter((index) => texts[index]!.includes(piece))
    // A word that most endpoints have tells little.
    for (const index of holders) scores[index]! += Math.log(1 + endpoints.length / holders.length)
  }
  const methods = new Set(words.map((word) => methodOf.get(word)))
  endpoints.forEach(({ method }, index) => {
    // Of two that have the same words, the one with fewer others is meant.
    scores[index]! *= (methods.has(method) ? 1.3 : 1) / (80 + texts[index]!.length)
  })

  const places = new Map(endpoints.map(({ id }, index) => [id, index]))
  let searches = 0
  for (const ref of mentionsIn(question)) {
    const exact = places.get(ref)
    if (exact !== undefined) scores[exact]! += 10
    else if (searches++ < mostSearches) {
      for (const { id, score } of findEndpointCandidates(inventory, ref))
        scores[places.get(id)!]! += 10 * score
    }
  }
  return endpoints
    .map((endpoint, index) => ({ endpoint, score: scores[index]! }))
    .sort((one, other) => other.score - one.score)
}

/** Of a question; what is longer has something pasted into it. */
const mostWords = 60
const mostMentions = 80
const mostSearches = 5

/** "GET /pets" and "/pets" as they stand in a text. */
function mentionsIn(text: string): string[] {
  const refs = mentionedRefs(text).slice(0, mostMentions)
  const paths = (text.match(/(?<=^|[\s"'`(])\/[\w{}/-]+/g) ?? []).slice(0, mostMentions)
  return [...refs, ...paths.filter((path) => !refs.some((ref) => ref.endsWith(` ${path}`)))]
}
