import { literalPattern } from '../../base/literal-pattern'
import { fillBraces } from '../../base/names-in-braces'
import { relativeRequestPath } from './request-url'

interface RealAddress {
  /** With the places of the template in it. */
  url: string
  /** What stood in them. */
  values: Record<string, string>
}

/** A brace that is none of a variable: a place of the path, or the half of one that somebody is still typing. */
const holdsPlace = (text: string): boolean => /[{}]/.test(fillBraces(text, () => ''))

/** What loses its meaning once it is encoded as a part of a value: "1,2,3" is a list, ";v=1" a parameter of its own. */
const hasMarks = (text: string): boolean => /[;,=]/.test(text)

/**
 * An address of an operation as people copy it, "/images/AbC123", as a request has it: the places of its path and what
 * belongs there. Undefined where the address has nothing in them, where somebody has written beside a place, or where the
 * address leads elsewhere.
 *
 * @param base of the server on which the request lies
 */
export function realAddress(url: string, template: string, base = ''): RealAddress | undefined {
  const [, path = '', rest = ''] = /^([^?#]*)(.*)$/s.exec(url)!
  const wanted = template.split('/').slice(1)
  const segments = path.split('/')
  const start = segments.length - wanted.length
  if (start < 1) return undefined
  const server = segments.slice(0, start).join('/')
  if (holdsPlace(server) || !(wanted.some(isFixed) || isServer(server, base))) return undefined
  const values: Record<string, string> = {}
  for (const [place, pattern] of wanted.entries()) {
    const segment = segments[start + place]!
    if (decoded(segment) === decoded(pattern)) continue
    if (holdsPlace(segment) || hasMarks(segment)) return undefined
    const names: string[] = []
    const form = pattern
      .split(/(\{[^{}]+\})/)
      .map((part, index) => {
        if (index % 2 === 0) return literalPattern(part)
        names.push(part.slice(1, -1))
        return '(.+?)'
      })
      .join('')
    const found = new RegExp(`^${form}$`, 's').exec(segment)
    if (!found || names.length === 0) return undefined
    for (const [index, name] of names.entries()) values[name] = decoded(found[index + 1]!)
  }
  if (Object.keys(values).length === 0) return undefined
  return { url: [server, ...wanted].join('/') + rest, values }
}

/** By it a path is known again. */
const isFixed = (segment: string): boolean => segment !== '' && !segment.includes('{')

/** Any last piece of any address would do for "/{id}". */
const isServer = (text: string, base: string): boolean =>
  /^(?:[a-z]+:\/\/)?[^/]*$/i.test(text) || relativeRequestPath(text, base) === '/'

/**
 * Whether somebody has typed a whole address over the places of a path. With nothing in them it would mean another
 * operation: DELETE "/users/" has lost its user.
 */
export function coversPlaces(url: string, template: string, base: string): boolean {
  const [path = ''] = relativeRequestPath(url, base).split(/[?#]/)
  const piecesOf = (text: string) =>
    text
      .replace(/^[a-z]+:\/\/[^/]*/i, '')
      .split('/')
      .filter(Boolean).length
  return !/[{}]/.test(path) && piecesOf(path) >= piecesOf(template)
}

/** What is sent as a value is encoded then. */
function decoded(text: string): string {
  try {
    return decodeURIComponent(text)
  } catch {
    return text
  }
}
