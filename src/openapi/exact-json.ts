import { textOfSpec } from './parse-spec'

/** With 16 digits and more, a number may be rounded as it is read; in quotes it is none. */
const longNumber = /(?<![\w."'-])-?\d[\d.]{15,}(?![\w."'])/g

/** For each document that was asked about: what its text has for a number that was read. */
const known = new WeakMap<object, ReadonlyMap<string, string>>()

function writtenNumbers(document: object): ReadonlyMap<string, string> {
  const found = known.get(document)
  if (found) return found
  const written = new Map<string, string>()
  for (const [number] of (textOfSpec(document) ?? '').matchAll(longNumber)) {
    const read = String(Number(number))
    // Of two that read the same, nobody can tell which one it was.
    written.set(read, (written.get(read) ?? number) === number ? number : read)
  }
  known.set(document, written)
  return written
}

/** A part of a parsed document as JSON, with all the digits that its text has: ids are often longer than numbers can be. */
export function exactJson(value: unknown, document: object, indent?: number): string {
  const json = JSON.stringify(value, null, indent)
  if (!/[\d.]{16}|\de/.test(json)) return json
  const written = writtenNumbers(document)
  return json.replace(/"(?:\\.|[^"\\])*"|-?\d[\d.e+-]*/g, (token) => written.get(token) ?? token)
}
