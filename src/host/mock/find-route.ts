import type { MockRoute } from './mock-routes'

interface Place {
  /** Segments without a parameter. */
  fixed: Map<string, Place>
  /** Segments with parameters, "{id}.json" before "{id}". */
  open: { pattern: RegExp; length: number; place: Place }[]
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
      for (const { pattern, place: next } of place.open) {
        const match = pattern.test(segment) ? find(next, at + 1) : undefined
        if (match) return match
      }
      return undefined
    }
    return find(root, 0)
  }
}

const segmentsOf = (path: string): string[] => path.split(/[?#]/, 1)[0]!.split('/').slice(1)

function placeBelow(place: Place, segment: string): Place {
  if (!/\{[^{}]*\}/.test(segment)) {
    const text = decoded(segment)
    const next = place.fixed.get(text) ?? newPlace()
    place.fixed.set(text, next)
    return next
  }
  const literals = segment.split(/\{[^{}]*\}/).map((text) => text.replace(/[.*+?^${}()|[\]\\]/g, '\\$&'))
  // Several parameters in a segment are held apart by what stands between them.
  const pattern = new RegExp(`^${literals.join('.+?')}$`, 's')
  const known = place.open.find((each) => each.pattern.source === pattern.source)
  if (known) return known.place
  const next = newPlace()
  place.open.push({ pattern, length: literals.join('').length, place: next })
  place.open.sort((a, b) => b.length - a.length)
  return next
}

function decoded(segment: string): string {
  try {
    return decodeURIComponent(segment)
  } catch {
    return segment
  }
}
