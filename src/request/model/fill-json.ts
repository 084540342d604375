import { fillJsonBraces, hasBraces, type ValueFor } from '../../base/names-in-braces'
import { tryJson } from '../../base/try-json'

/** Inside a string a value is text, whatever marks it holds; elsewhere it is JSON of its own. */
export function fillJson(json: string, valueFor: ValueFor): string {
  if (!hasBraces(json)) return json
  const asPiece = (name: string) => {
    const value = valueFor(name)
    return value === undefined ? undefined : JSON.stringify(value).slice(1, -1)
  }
  const filled = fillJsonBraces(json, asPiece, valueFor)
  if (tryJson(filled) !== undefined) return filled
  // What is no JSON with any values is sent as it was written: a server may be tried with it.
  const withAnyValues = fillJsonBraces(
    json,
    () => '',
    () => '0',
  )
  if (tryJson(withAnyValues) === undefined) return filled
  // The parser's own words would quote the values.
  throw new Error('Invalid JSON in the body once its variables are filled in.')
}
