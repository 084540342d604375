/** Letters that mean something behind a backslash without the flag "u"; another is a word of some other language. */
const unknownEscape = /(?<!\\)(?:\\\\)*\\(?![\dbBcdDfknrsStuvwWx])[a-z]/i

/**
 * A pattern as JSON Schema reads it. Many escape more than that allows, as in "\-", and mean what they say. Undefined for
 * what is none: "\Z" and "(?i)" belong to other languages.
 */
export function readPattern(source: string): RegExp | undefined {
  for (const flags of unknownEscape.test(source) ? ['u'] : ['u', '']) {
    try {
      return new RegExp(source, flags)
    } catch {
      // The next reading may do.
    }
  }
  return undefined
}
