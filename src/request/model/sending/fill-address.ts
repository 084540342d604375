import { findBraces, type ValueFor } from '../../../base/names-in-braces'
import { isNoPiece } from '../../../openapi/path-template'
import { encodeComponent } from '../../../snippets/text'
import { requestError } from '../request-error'
import type { Translate } from '../translate'

/** A piece of a path may hold several, and places of its own. */
const asPath = (value: string): string => value.replace(/%(?![\da-f]{2})|[?#]/gi, encodeComponent)

/**
 * An address with its variables filled in, so that a value stays what it is: "salt & pepper" is one, and "C# dev" ends
 * nothing. A variable that stands for a server, or for whole pairs of a query, is what it says.
 */
export function fillAddress(url: string, valueFor: ValueFor, t: Translate): string {
  const names = findBraces(url)
  // No mark in a name has a meaning.
  const plain = names.reduce(
    (text, { from, to }) => text.slice(0, from) + 'x'.repeat(to - from) + text.slice(to),
    url,
  )
  const [, server = '', path = '', query = ''] =
    /^((?:[a-z][a-z\d+.-]*:)?\/\/[^/?#]*|[^/?#]*)([^?#]*)([^#]*)/i.exec(plain)!
  const pathEnd = server.length + path.length
  const isAlone = (from: number, to: number, marks: RegExp) =>
    marks.test(plain[from - 1] ?? '') && marks.test(plain[to] ?? '')

  let filled = ''
  let done = 0
  for (const { name, from, to } of names) {
    const value = valueFor(name)
    filled +=
      url.slice(done, from) + (value === undefined ? url.slice(from, to) : written(value, name, from, to))
    done = to
  }
  return filled + url.slice(done)

  function written(value: string, name: string, from: number, to: number): string {
    if (from < server.length || from >= pathEnd + query.length) return value
    if (from >= pathEnd) {
      const isWhole = isAlone(from, to, /^[?&]?$/) && value.includes('=')
      return isWhole ? value : encodeComponent(value)
    }
    // Without this piece the path would be that of another operation.
    if (isNoPiece(value) && isAlone(from, to, /^\/?$/)) {
      throw requestError('missing_value', t('debug.errors.enterPath', { name }))
    }
    return asPath(value)
  }
}
