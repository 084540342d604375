import { fillJsonBraces, hasBraces, type ValueFor } from '../../base/names-in-braces'
import { tryJson } from '../../base/try-json'
import { heldBack } from './request-error'
import { isOpenJson } from './strict-json'

/** Inside a string a value is text, whatever marks it holds; elsewhere it is JSON of its own. */
export const fillAnyJson = (json: string, valueFor: ValueFor): string =>
  fillJsonBraces(
    json,
    (name) => {
      const value = valueFor(name)
      return value === undefined ? undefined : JSON.stringify(value).slice(1, -1)
    },
    valueFor,
  )

/** The same for a body. Fails where only a value is to blame that the result is no JSON. */
export function fillJson(json: string, valueFor: ValueFor): string {
  if (!hasBraces(json)) return json
  const filled = fillAnyJson(json, valueFor)
  // What is no JSON with any values is sent as it was written: a server may be tried with it.
  if (tryJson(filled) !== undefined || !isOpenJson(json)) return filled
  // The parser's own words would quote the values.
  throw heldBack('invalid_request', 'Invalid JSON in the body once its variables are filled in.')
}
