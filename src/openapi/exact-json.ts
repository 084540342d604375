import { textOfSpec } from './parse-spec'

/** With 16 digits and more, a number may be rounded as it is read; in quotes it is none. */
const longNumber = /(?<![\w."'-])-?\d[\d.]{15,}(?![\w."'])/g

/** What the text has for a number that was read. */
function writtenNumbers(text: string): ReadonlyMap<string, string> {
  const written = new Map<string, string>()
  for (const [number] of text.matchAll(longNumber)) {
    const read = String(Number(number))
    // Of two that read the same, nobody can tell which one it was.
    written.set(read, (written.get(read) ?? number) === number ? number : read)
  }
  return written
}

/** For texts about a document: gives the numbers in them all the digits that the document's text has. */
export function digitsFrom(text: string): (about: string) => string {
  let written: ReadonlyMap<string, string> | undefined
  return (about) =>
    about.replace(/(?<![\w.])-?\d{16,}(?!\w)/g, (number) => {
      // Most are exact, or come from a text: they need no search.
      if (Number.isSafeInteger(Number(number)) || String(Number(number)) !== number) return number
      written ??= writtenNumbers(text)
      return written.get(number) ?? number
    })
}

/** For each document that was asked about. */
const known = new WeakMap<object, ReadonlyMap<string, string>>()

/** A part of a parsed document as JSON, with all the digits that its text has: ids are often longer than numbers can be. */
export const exactJson = (value: unknown, document: object, indent?: number): string =>
  withDigitsOf(document, JSON.stringify(value, null, indent))

export function withDigitsOf(document: object, json: string): string {
  if (!/[\d.]{16}|\de/.test(json)) return json
  const written = known.get(document) ?? writtenNumbers(textOfSpec(document) ?? '')
  known.set(document, written)
  return json.replace(/"(?:\\.|[^"\\])*"|-?\d[\d.e+-]*/g, (token) => written.get(token) ?? token)
}
