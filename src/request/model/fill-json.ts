import { fillJsonBraces, hasBraces, type ValueFor } from '../../base/names-in-braces'

/** Inside a string a value is text, whatever marks it holds; elsewhere it is JSON of its own. */
export function fillJson(json: string, valueFor: ValueFor): string {
  if (!hasBraces(json)) return json
  const asPiece = (name: string) => {
    const value = valueFor(name)
    return value === undefined ? undefined : JSON.stringify(value).slice(1, -1)
  }
  const filled = fillJsonBraces(json, asPiece, valueFor)
  try {
    JSON.parse(filled)
  } catch {
    // The parser's own words would quote the values.
    throw new Error('Invalid JSON in the body once its variables are filled in.')
  }
  return filled
}
