import { textOfSpec } from './parse-spec'

/** With 16 digits and more, a number may be rounded as it is read; in quotes it is none. */
const longNumber = /(?<![\w."'-])-?\d[\d.]{15,}(?![\w."'])/g

/** YAML knows others, such as 0012. */
const isJsonNumber = (text: string) => /^-?(?:0|[1-9]\d*)(?:\.\d+)?(?:[eE][+-]?\d+)?$/.test(text)

/** What the text has for a number that was read. */
function writtenNumbers(text: string): ReadonlyMap<string, string> {
  const written = new Map<string, string>()
  for (const [number] of text.matchAll(longNumber)) {
    if (!isJsonNumber(number)) continue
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

/** The same for who has the document itself. */
export const digitsOf = (document: object): ((about: string) => string) =>
  digitsFrom(textOfSpec(document) ?? '')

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

/** "01234" is a postcode, though its author has left out the quotes. */
const paddedNumber = /(?<=(?:[:[,-]|^)[ \t]*)0\d+(?=[ \t]*(?:[,}\]\r\n]|#|$))/gm

function paddedNumbers(text: string): ReadonlyMap<number, string> {
  const written = new Map<number, string>()
  for (const [number] of text.matchAll(paddedNumber)) {
    const read = Number(number)
    // Of two that read the same, nobody can tell which one it was.
    written.set(read, (written.get(read) ?? number) === number ? number : String(read))
  }
  return written
}

const padded = new WeakMap<object, ReadonlyMap<number, string>>()

/** A number of a parsed document where a text was meant: with the zeros and the digits that were written. */
export function numberAsText(value: number, document: object): string {
  const digits = exactJson(value, document)
  if (!Number.isSafeInteger(value) || value < 0) return digits
  const written = padded.get(document) ?? paddedNumbers(textOfSpec(document) ?? '')
  padded.set(document, written)
  return written.get(value) ?? digits
}

const member = /(?<![\w$.-])(["']?)([\w$-]+)\1[ \t]*:[ \t]*(-?\d[\w.+-]*)(?=[ \t]*(?:[,}#\r\n]|$))/g

/** How the text writes the members of objects that are numbers, by `"name":number` as JSON has it. */
function writtenMembers(text: string): ReadonlyMap<string, string> {
  const written = new Map<string, string>()
  for (const [, , name, number] of text.matchAll(member)) {
    if (!isJsonNumber(number!)) continue
    const read = `"${name}":${Number(number)}`
    const before = written.get(read) ?? number!
    written.set(read, before === number ? number : String(Number(number)))
  }
  return written
}

/**
 * For JSON made of a document's examples: gives numbers all digits that the text has, and prices their cents, such as 10.00,
 * where the text always writes them so.
 */
export function asTypedIn(text: string): (json: string) => string {
  let numbers: ReadonlyMap<string, string> | undefined
  let members: ReadonlyMap<string, string> | undefined
  return (json) => {
    numbers ??= writtenNumbers(text)
    members ??= writtenMembers(text)
    return json.replace(/("(?:\\.|[^"\\])*")(?::(-?\d[\d.e+-]*))?|-?\d[\d.e+-]*/g, (token, name, number) => {
      if (!name) return numbers!.get(token) ?? token
      return number ? `${name}:${members!.get(token) ?? numbers!.get(number) ?? number}` : token
    })
  }
}
