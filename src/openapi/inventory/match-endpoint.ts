/*
 * Finds the endpoints that a written reference may mean, in a lenient and a strict way. Both first
 * parse the text into either a path with an optional method or an operation name, and both rate
 * paths with the same scorer. The lenient way returns a ranked list and falls back on shared path
 * names, other methods and finally spelling; the strict way returns one id or nothing. Nothing is
 * kept between calls.
 */
import { likeness } from '../../base/alike'
import { isMethodToken } from '../path-item'
import type { ApiInventory, InventoryEndpoint } from './api-inventory'
import { isParameterSegment, normalizeEndpointPath } from './endpoint-path'

/** What a reference asks for: "GET /pets/1", "/pets/1" or "listPets". */
export type EndpointQuery = { method?: string; path: string } | { operationId: string }

export interface PathMatch {
  /** Up to 1 for the very path. */
  score: number
  reason: string
}

/**
 * Candidates are shallow copies with a score added, so rating leaves the inventory's own endpoints
 * unchanged.
 */
export type EndpointCandidate = InventoryEndpoint & PathMatch

export function parseEndpointRef(text: string): EndpointQuery | undefined {
  const ref = text.trim()
  const [, method, path] = /^(?:(\S+)\s+)?(\/\S*)$/.exec(ref) ?? []
  // Where the first word is no method, as in "see /pets", the whole text falls through and is
  // taken as an operation name.
  if (path && (!method || isMethodToken(method))) {
    // The method key is left out when none was given, as later code tests for it with "in".
    return { ...(method && { method: method.toUpperCase() }), path: normalizeEndpointPath(path) }
  }
  // Reached by a path with blanks inside, such as "/my pets", which the pattern refuses.
  if (ref.startsWith('/')) return { path: normalizeEndpointPath(ref) }
  return ref ? { operationId: ref } : undefined
}

/**
 * The root path gives one empty segment, not an empty list.
 */
const segmentsOf = (path: string): string[] => normalizeEndpointPath(path).split('/').slice(1)

/** How well a path that somebody wrote, maybe with values in it, fits one of the document's. */
export function scorePathMatch(needle: string, candidate: string): PathMatch | undefined {
  // Must come first: a template written out literally would otherwise be rated 0.9 as if it held
  // values.
  if (normalizeEndpointPath(needle) === normalizeEndpointPath(candidate)) {
    return { score: 1, reason: 'exact path' }
  }
  const wanted = segmentsOf(needle)
  const own = segmentsOf(candidate)
  const shared = Math.min(wanted.length, own.length)
  for (let index = 0; index < shared; index++) {
    // An empty segment is no value, so "/" does not fit "/{id}".
    const isValue = wanted[index] && isParameterSegment(own[index]!)
    if (wanted[index] !== own[index] && !isValue) return undefined
  }
  if (wanted.length < own.length) return { score: 0.7, reason: 'shorter path - a sub-path exists' }
  if (wanted.length > own.length) return { score: 0.65, reason: 'longer path - a base path exists' }
  // Equal length without equal text means that at least one segment filled a parameter.
  return { score: 0.9, reason: 'parameterized path' }
}

/** The part of their names that two paths share. */
function similarity(one: string, other: string): number {
  const namesOf = (path: string) =>
    new Set(segmentsOf(path).filter((segment) => !isParameterSegment(segment)))
  const [names, others] = [namesOf(one), namesOf(other)]
  const shared = [...names].filter((name) => others.has(name)).length
  // Shared names over all distinct names. The check avoids 0 / 0 for paths made only of
  // parameters.
  return names.size && others.size ? shared / (names.size + others.size - shared) : 0
}

/**
 * Sorting is stable, so equal scores stay in inventory order.
 */
const byScore = (one: PathMatch, other: PathMatch) => other.score - one.score

/** What a reference may mean, the likeliest first. */
export function findEndpointCandidates(
  { endpoints }: Pick<ApiInventory, 'endpoints'>,
  ref: unknown,
  limit = 5,
): EndpointCandidate[] {
  const query = typeof ref === 'string' ? parseEndpointRef(ref) : undefined
  if (!query) return []
  const found =
    'operationId' in query ? candidatesByName(endpoints, query) : candidatesByPath(endpoints, query)
  // Spelling is tried only when nothing else was found, and the cut comes last so that the best
  // remain.
  return (found.length > 0 ? found : misspelled(endpoints, query)).slice(0, limit)
}

function candidatesByPath(
  endpoints: readonly InventoryEndpoint[],
  { method, path }: Exclude<EndpointQuery, { operationId: string }>,
): EndpointCandidate[] {
  const search = (searched: readonly InventoryEndpoint[], more = ''): EndpointCandidate[] =>
    searched.flatMap((endpoint) => {
      const match = scorePathMatch(path, endpoint.path) ?? similarPath(path, endpoint.path)
      return match ? [{ ...endpoint, score: match.score, reason: match.reason + more }] : []
    })
  const found = search(method ? endpoints.filter((endpoint) => endpoint.method === method) : endpoints)
  // The second search runs only if the asked method had no hit, so whatever it finds does have a
  // different one. Its scores are not lowered.
  return (found.length > 0 ? found : search(endpoints, ' (different method)')).sort(byScore)
}

function similarPath(needle: string, candidate: string): PathMatch | undefined {
  const likeness = similarity(needle, candidate)
  // Gives 0.2 to 0.4, which stays below the 0.65 of the weakest structural fit.
  return likeness >= 0.5 ? { score: 0.4 * likeness, reason: 'similar path' } : undefined
}

function candidatesByName(
  endpoints: readonly InventoryEndpoint[],
  { operationId }: { operationId: string },
): EndpointCandidate[] {
  const name = operationId.toLowerCase()
  return endpoints
    .flatMap((endpoint) => {
      const { operationId, summary, path } = endpoint
      if (operationId?.toLowerCase() === name) return [{ ...endpoint, score: 1, reason: 'operationId' }]
      const words = [operationId, summary, path].filter(Boolean).join(' ').toLowerCase()
      // A plain substring test: "one pet" is found in "showpet one pet /pets/{id}".
      return words.includes(name) ? [{ ...endpoint, score: 0.5, reason: 'similar name' }] : []
    })
    .sort(byScore)
}

/** "/customer/{id}" for "/customers/{customerId}", "listPet" for "listPets". */
function misspelled(endpoints: readonly InventoryEndpoint[], query: EndpointQuery): EndpointCandidate[] {
  // Parameter names are removed so that only the fixed parts are compared: "/customer/" with
  // "/customers/".
  const namesOf = (path: string) => path.replace(/\{[^{}]*\}/g, '')
  return endpoints
    .flatMap((endpoint) => {
      const alike =
        'path' in query
          ? likeness(namesOf(query.path), namesOf(endpoint.path))
          : likeness(query.operationId, endpoint.operationId ?? '')
      const isOfMethod = 'method' in query && query.method === endpoint.method
      const score = isOfMethod ? 0.4 * alike : 0.3 * alike
      // The threshold is on the likeness, so the method affects rank but not admission: 0.6 with
      // the asked method ranks like 0.8 without it, both about 0.24.
      return alike >= 0.6 ? [{ ...endpoint, score, reason: 'similar spelling' }] : []
    })
    .sort(byScore)
}

/** The id of the one endpoint that a reference means; nothing where it may mean several. */
export function resolveEndpointRef(
  { endpoints }: Pick<ApiInventory, 'endpoints'>,
  ref: unknown,
): string | undefined {
  const query = typeof ref === 'string' ? parseEndpointRef(ref) : undefined
  if (!query) return undefined
  if ('operationId' in query) {
    const name = query.operationId.toLowerCase()
    return endpoints.find(({ operationId }) => operationId?.toLowerCase() === name)?.id
  }
  const { method, path } = query
  // Without a method only the very path counts, and the first endpoint listed there is taken;
  // "/pets/1" does not resolve to "/pets/{id}".
  if (!method) return endpoints.find((endpoint) => scorePathMatch(path, endpoint.path)?.score === 1)?.id
  const matches = endpoints
    .filter((endpoint) => endpoint.method === method)
    .flatMap(({ id, path: own }) => {
      const match = scorePathMatch(path, own)
      return match ? [{ id, score: match.score }] : []
    })
    .sort((one, other) => other.score - one.score)
  const [best, second] = matches
  // A sole match is enough at any score. Among several, the best needs 0.9 and a lead: 1 beats
  // 0.9, but 0.9 against 0.9 or 0.7 against 0.7 gives nothing.
  const isClear = !second || (best!.score >= 0.9 && best!.score > second.score)
  return isClear ? best?.id : undefined
}

/** To follow a sentence that says what was not found. */
export const didYouMeanHint = (candidates: readonly Pick<EndpointCandidate, 'id'>[]): string =>
  candidates.length > 0
    ? ` Did you mean: ${candidates
        .slice(0, 5)
        .map(({ id }) => id)
        .join(', ')}?`
    : ''
