import type { OpenApiDocument } from './document'
import { readAddress } from './import/read-address'

const isPlace = (segment = ''): boolean => segment.includes('{')

/** These name something beside the places of "/users/{id}", and no user. */
const ownNames = /^(?:all|count|current|latest|me|mine|new|search|self|stats|status)$/i

/**
 * A path that somebody has called, in the terms of the document: "/customers/4711/orders" leads on from
 * "/customers/{customerId}". Ids that it has no place for get one.
 */
export function pathOfDocument(document: OpenApiDocument, path: string): string {
  const segments = path.split('/')
  let known = Object.keys(document.paths ?? {}).map((each) => each.split('/'))
  // Only a whole path tells that a word is a value.
  const isWhole = (other: readonly string[]) =>
    other.length === segments.length &&
    other.every((segment, place) => segment === segments[place] || isPlace(segment))
  const written = segments.map((segment, place) => {
    const same = known.filter((other) => other[place] === segment)
    const places = known.filter(
      (other) =>
        segment !== '' &&
        isPlace(other[place]) &&
        (/\d|[{}%]/.test(segment) || (isWhole(other) && !ownNames.test(segment))),
    )
    known = same.length > 0 ? same : places
    return known[0]?.[place] ?? segment
  })
  return readAddress(written.join('/'), new Map()).path
}

/** "/books/{id}" is the place that the document has as "/books/{bookId}". */
export function spelledAsInDocument(document: OpenApiDocument, path: string): string {
  const shapeOf = (text: string) => text.replace(/\{[^{}]*\}/g, '{}')
  const paths = Object.keys(document.paths ?? {})
  return paths.includes(path) ? path : (paths.find((known) => shapeOf(known) === shapeOf(path)) ?? path)
}
