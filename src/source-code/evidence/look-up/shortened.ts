import { isComment, withMarks } from '../shown-lines'
import type { SourceSymbol } from './source-symbols'

/** Lines of a file. */
export interface Range {
  path: string
  line: number
  lastLine: number
  /** Somebody has named these lines: all of them are wanted, what functions do as well. */
  isExact?: true
}

/** Of comments, what tools read says something surely: `@var int`. */
const isSaid = /@\w/
/** What such functions do is known by their names. */
const isUsual =
  /^(?:set[A-Z_]\w*|with[A-Z]\w*|equals|hash_?code|to_?string|clone|builder|__(?:repr|str|eq|hash)__|fmt|Reset|Descriptor|ProtoReflect|ProtoMessage)$/i
const isAccessor = /^(?:get|is|has)[A-Z_]/
/** Less is not worth a mark. */
const leastLeftOut = 3

/**
 * Lines of a file in so many characters. What is left out is named by its lines, so that somebody can ask for it.
 *
 * @param symbols those of the file
 */
export function shortened(
  lines: readonly string[],
  { path, line, lastLine, isExact }: Range,
  symbols: readonly SourceSymbol[],
  most: number,
): string {
  const numbers = Array.from({ length: lastLine - line + 1 }, (_, at) => line + at)
  const lengthOf = (some: readonly number[]) => some.reduce((sum, at) => sum + lines[at - 1]!.length + 1, 0)
  if (lengthOf(numbers) <= most) return lines.slice(line - 1, lastLine).join('\n')
  const docs = path.endsWith('.py') ? docsIn(lines) : undefined
  const isAside = (at: number) => docs?.has(at) || (isComment(lines[at - 1]!) && !isSaid.test(lines[at - 1]!))
  let shown = numbers.filter((at) => !isAside(at))
  for (const body of isExact ? [] : bodiesIn(symbols, line, lastLine)) {
    if (lengthOf(shown) <= most) break
    shown = shown.filter((at) => at < body.line || at > body.lastLine)
  }
  const kept = new Set(isExact ? beginning(shown, lines, most) : ends(shown, lines, most))
  const text = withMarks(lines.slice(line - 1, lastLine), line, (at) => kept.has(at), isAside)
  const [, first] = /… (\d+-\d+)$/m.exec(text) ?? []
  return first ? `${text}\n(Lines left out are marked so: for … ${first}, ask for ${path}:${first})` : text
}

/** The lines of texts that stand by themselves. */
function docsIn(lines: readonly string[]): ReadonlySet<number> {
  const found = new Set<number>()
  let isInside = false
  for (const [at, line] of lines.entries()) {
    const marks = line.match(/"""|'''/g)?.length ?? 0
    if (!isInside && !/^\s*[rub]{0,2}(?:"""|''')/.test(line)) continue
    found.add(at + 1)
    if (marks % 2 === 1) isInside = !isInside
  }
  return found
}

/** As many lines as there is room for. */
function beginning(shown: readonly number[], lines: readonly string[], most: number): readonly number[] {
  let length = 0
  const end = shown.findIndex((at) => {
    length += lines[at - 1]!.length + 1
    return length > most
  })
  return end < 0 ? shown : shown.slice(0, end)
}

/** Of what is still too long, the beginning and the end: answers stand there as often. */
function ends(shown: readonly number[], lines: readonly string[], most: number): readonly number[] {
  if (beginning(shown, lines, most).length === shown.length) return shown
  const first = beginning(shown, lines, most / 2)
  return [...first, ...beginning(shown.toReversed(), lines, most / 2).toReversed()]
}

/** What functions do inside of these lines, beginning with what says least. */
function bodiesIn(symbols: readonly SourceSymbol[], line: number, lastLine: number) {
  const isInside = (one: SourceSymbol) =>
    one.line >= line && one.lastLine <= lastLine && (one.line > line || one.lastLine < lastLine)
  const worth = ({ name }: SourceSymbol) => (isUsual.test(name) ? 0 : isAccessor.test(name) ? 1 : 2)
  const lengthOf = ({ body }: SourceSymbol) => body!.lastLine - body!.line
  return symbols
    .filter(
      (one) =>
        one.sort === 'function' &&
        one.body &&
        lengthOf(one) >= leastLeftOut - 1 &&
        isInside(one) &&
        !isInFunction(one),
    )
    .toSorted((one, other) => worth(one) - worth(other) || lengthOf(other) - lengthOf(one))
    .map(({ body }) => body!)
}

const isInFunction = ({ within }: SourceSymbol): boolean =>
  within !== undefined && (within.sort === 'function' || isInFunction(within))
