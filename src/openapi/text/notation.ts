import { digitsIn } from './long-numbers'
import type { Layout } from './read-collection'

/** How a text is laid out, so that what is written into it looks as if it had always been there. */
export interface Notation {
  lineBreak: string
  /** Brackets and quoted keys throughout, as in JSON. */
  json: boolean
  /** One level of indentation; empty when a JSON text stands on one line. */
  step: string
  /** What list items are indented further than the key that holds them. */
  itemStep: string
  quote: '"' | "'"
  /** Most lists of names and numbers stand in brackets: "required: [id, name]". */
  listsInBrackets: boolean
  /** Status codes stand without quotes: 200 instead of "200". */
  bareCodes: boolean
  /** The blank after a colon or comma in brackets, if any. */
  space: string
  /** What stands inside of each bracket on one line: "{ type: string }". */
  padding: { '[': string; '{': string }
  /** The digits of a number that JavaScript can't hold exactly, as the text spells them. */
  digitsOf(number: number): string
  /** What follows the colon of a member when its value stood elsewhere before and takes its text along. */
  movedText?(value: unknown, layout: Layout, indent: string): string | undefined
  /** The comments that stood above it, up to the place for its name. */
  movedComments?(value: unknown, indent: string): string
}

export function readNotation(text: string): Notation {
  // Enough to tell, and fast whatever the size.
  const sample = text.slice(0, 50_000)
  const opensWithBareKey = /^[\s{[]*[^\s"{[\]}]+\s*:/.test(sample)
  const json = /^\s*[{[]/.test(sample) && !opensWithBareKey
  const first = (pattern: RegExp) => pattern.exec(sample)?.[1]
  const count = (pattern: RegExp) => sample.match(pattern)?.length ?? 0
  const items = /^( *)[^\s#-][^\n]*:[ \t]*\r?\n( *)- /m.exec(sample)
  const step = json ? (first(/\n([ \t]+)"/) ?? '') : (first(/^[^\s#-][^\n]*:[ \t]*\r?\n( +)[^\s#-]/m) ?? '  ')
  return {
    lineBreak: sample.includes('\r\n') ? '\r\n' : '\n',
    json,
    step,
    itemStep: items ? items[2]!.slice(items[1]!.length) : step,
    quote: /(?:[:-]|^) *(["'])/m.exec(sample)?.[1] === '"' ? '"' : "'",
    listsInBrackets:
      count(/^[^#{[\n]*: \[[^[\]{}\n]+\]/gm) > count(/:[ \t]*(?:#.*)?\r?\n *- (?![^\n]*:(?:\s|$))[^\n]+$/gm),
    bareCodes: /^ +[1-5]\d\d:/m.test(sample),
    space: json ? (first(/":( ?)/) ?? ' ') : ' ',
    padding: {
      '[': count(/[:,[] *\[ +[^\s\]]/g) > count(/[:,[] *\[[^\s\]]/g) ? ' ' : '',
      '{': count(/[:,[-] *\{ +[^\s}]/g) > count(/[:,[-] *\{[^\s}]/g) ? ' ' : '',
    },
    digitsOf: digitsIn(text),
  }
}
