/*
 * Reads JSON in steps: a generator opens the outer three levels of objects and arrays itself, and
 * hands each value below them, and each plain value, to `JSON.parse` in one go, with a yield
 * before it. The helpers share the position `at`, and whatever reads a name or a value leaves it
 * just behind. Malformed text and nesting beyond `maxDepth` end in an error.
 */
import { inPieces } from '../base/joined-text'
import type { Steps } from '../base/steps'

/** Operations and schemas stand three levels deep, and each is read in one go. */
const openedLevels = 3

const [quote, backslash, comma, colon] = ['"', '\\', ',', ':'].map((sign) => sign.charCodeAt(0))
const [openBrace, closeBrace, openBracket, closeBracket] = ['{', '}', '[', ']'].map((sign) =>
  sign.charCodeAt(0),
)

/** What `JSON.parse` makes of a text, for texts that would keep it busy for long. */
export function* readJson(json: string, maxDepth = Number.POSITIVE_INFINITY): Steps<unknown> {
  const text = inPieces(json)
  let at = 0
  const fail = (): never => {
    throw new SyntaxError(`Unexpected token in JSON at position ${at}`)
  }
  /** The next character that says something. */
  const next = () => {
    let code = text.charCodeAt(at)
    while (code === 32 || code === 10 || code === 13 || code === 9) code = text.charCodeAt(++at)
    return code
  }
  const expect = (code: number | undefined) => {
    if (next() !== code) fail()
    at++
  }

  // Starts on the opening quote. A quote closes the string if an even number of backslashes stands
  // before it: after two it does, after one the search goes on.
  function skipString() {
    for (;;) {
      at = text.indexOf('"', at + 1)
      if (at < 0) fail()
      let before = at
      while (text.charCodeAt(before - 1) === backslash) before--
      if ((at - before) % 2 === 0) return void at++
    }
  }

  /** Only its end is looked for; `JSON.parse` judges the rest. */
  function readWhole(level: number): unknown {
    const start = at
    skipValue(level)
    return JSON.parse(text.slice(start, at))
  }

  /** Looks at every character, so it reads the pieces themselves. */
  function skipValue(level: number): void {
    for (let depth = level; at < text.length; ) {
      const { piece, start } = text.pieceAt(at)!
      let here = at - start
      while (here < piece.length) {
        const code = piece.charCodeAt(here)
        if (code === quote) {
          const end = piece.indexOf('"', here + 1)
          // The short way is for a string that ends within this piece. After `skipString`, `here`
          // may lie beyond the piece, which ends the inner loop.
          if (end > 0 && piece.charCodeAt(end - 1) !== backslash) here = end + 1
          else {
            at = start + here
            skipString()
            here = at - start
          }
          if (depth > level) continue
          at = start + here
          return
        }
        const closes = code === closeBrace || code === closeBracket
        // At the starting level a comma or closing bracket belongs to the parent, so the scan
        // stops in front of it. A bracket that brings the depth back to that level ends the value
        // and is included.
        const isAfter = depth === level && (closes || code === comma)
        if (!isAfter) here++
        if (code === openBrace || code === openBracket) {
          if (++depth > maxDepth) throw new Error(`The document is nested over ${maxDepth} levels deep.`)
        } else if (isAfter || (closes && --depth === level)) {
          at = start + here
          return
        }
      }
      at = start + here
    }
  }

  function readName(): string {
    if (next() !== quote) fail()
    const start = at
    skipString()
    return JSON.parse(text.slice(start, at))
  }

  function* readValue(level: number): Steps<unknown> {
    const code = next()
    const isObject = code === openBrace
    if (level >= openedLevels || (!isObject && code !== openBracket)) {
      yield
      return readWhole(level)
    }
    const end = isObject ? closeBrace : closeBracket
    const members: [string, unknown][] = []
    at++
    if (next() === end) at++
    else {
      do {
        const name = isObject ? readName() : ''
        if (isObject) expect(colon)
        // In "[1,]" the value after the comma is an empty slice, which `JSON.parse` refuses.
        members.push([name, yield* readValue(level + 1)])
      } while (next() === comma && ++at)
      expect(end)
    }
    // As with `JSON.parse`, the last of several equal keys wins, and "__proto__" becomes a plain
    // member.
    return isObject ? Object.fromEntries(members) : members.map(([, value]) => value)
  }

  const value = yield* readValue(0)
  // NaN stands for the end of the text; anything else behind the value is refused.
  if (!Number.isNaN(next())) fail()
  return value
}
