import type { MockRoute } from './mock-routes'

interface Place {
  /** Segments without a parameter. */
  fixed: Map<string, Place>
  /** Segments with parameters, "{id}.json" before "{id}". */
  open: { literals: string[]; place: Place }[]
  /** Behind "{path+}", which takes all segments that are left. */
  rest?: Place
  routes: Map<string, MockRoute>
}

const newPlace = (): Place => ({ fixed: new Map(), open: [], routes: new Map() })

/** Answers which route serves a method and a path. What is written out wins over parameters. */
export function routeFinder(routes: readonly MockRoute[]) {
  const root = newPlace()
  for (const route of routes) {
    let place = root
    // A document may tell operations apart by their query, which is no part of the path.
    for (const segment of segmentsOf(route.path)) place = placeBelow(place, segment)
    if (!place.routes.has(route.method)) place.routes.set(route.method, route)
  }

  return (method: string, path: string): MockRoute | undefined => {
    const segments = segmentsOf(path).map(decoded)
    const find = (place: Place, at: number): MockRoute | undefined => {
      if (at === segments.length) {
        return place.routes.get(method) ?? (method === 'HEAD' ? place.routes.get('GET') : undefined)
      }
      const segment = segments[at]!
      const fixed = place.fixed.get(segment)
      const found = fixed && find(fixed, at + 1)
      if (found) return found
      for (const { literals, place: next } of place.open) {
        const match = holds(segment, literals) ? find(next, at + 1) : undefined
        if (match) return match
      }
      return place.rest && segments.slice(at).some(Boolean) ? find(place.rest, segments.length) : undefined
    }
    return find(root, 0)
  }
}

/** What follows the base path in an address: clients write its letters in one way, documents in another. */
export function pathBelow(base: string, url: string): string | undefined {
  const wanted = segmentsOf(base.replace(/\/$/, '')).map(decoded)
  const given = segmentsOf(url)
  const isBelow =
    given.length > wanted.length && wanted.every((segment, at) => segment === decoded(given[at]!))
  return isBelow ? `/${given.slice(wanted.length).join('/')}` : undefined
}

const segmentsOf = (path: string): string[] => path.split(/[?#]/, 1)[0]!.split('/').slice(1)

function placeBelow(place: Place, segment: string): Place {
  if (!/\{[^{}]*\}/.test(segment)) {
    const text = decoded(segment)
    const next = place.fixed.get(text) ?? newPlace()
    place.fixed.set(text, next)
    return next
  }
  if (/^\{[^{}]+\+\}$/.test(segment)) {
    place.rest ??= newPlace()
    return place.rest
  }
  const literals = segment.split(/\{[^{}]*\}/)
  const written = literals.join('{}')
  const known = place.open.find((each) => each.literals.join('{}') === written)
  if (known) return known.place
  const next = newPlace()
  place.open.push({ literals, place: next })
  place.open.sort((a, b) => b.literals.join('').length - a.literals.join('').length)
  return next
}

/** Whether the literals stand in the segment in this order, with something between each two. */
function holds(segment: string, literals: string[]): boolean {
  const last = literals.length - 1
  if (!segment.startsWith(literals[0]!) || !segment.endsWith(literals[last]!)) return false
  let at = literals[0]!.length
  for (const literal of literals.slice(1, last)) {
    const found = segment.indexOf(literal, at + 1)
    if (found < 0) return false
    at = found + literal.length
  }
  return at < segment.length - literals[last]!.length
}

function decoded(segment: string): string {
  try {
    return decodeURIComponent(segment)
  } catch {
    return segment
  }
}
