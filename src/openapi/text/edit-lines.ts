import { commonEnd, commonStart } from '../../base/common-ends'
import { isRecord } from '../../base/record'
import { parseYaml } from '../parse-spec'

const isBlank = (char: string | undefined) => char === undefined || /\s/.test(char)

/**
 * A YAML text that goes over several lines, with only the words changed that differ: whoever has wrapped it wants no
 * other lines in the diff. Nothing where that gives another text, which the answer is read again for.
 *
 * @param source all behind the colon of a member with this indentation
 */
export function editLines(source: string, value: unknown, indent: string): string | undefined {
  if (typeof value !== 'string' || !source.trimEnd().includes('\n')) return undefined
  const before = textIn(source, indent)
  if (before === undefined) return undefined
  const places = placesIn(source, before)
  if (!places) return undefined

  let start = commonStart(before, value)
  let end = before.length - commonEnd(before, value, Math.min(before.length, value.length) - start)
  // Whole words: between them a line may end.
  while (start > 0 && (isBlank(before[start]) || !isBlank(before[start - 1]))) start--
  while (end < before.length && (isBlank(before[end - 1]) || !isBlank(before[end]))) end++
  while (end > start && isBlank(before[end - 1]) && before[end - 1] === value.at(end - before.length - 1))
    end--
  if (start >= end) return undefined
  const inserted = value.slice(start, value.length - (before.length - end))
  const margin = /\n([ \t]*)\S/.exec(source)![1]!
  const written = inserted.replace(/\n(?=[^\n])/g, `\n${margin}`)
  const edited = source.slice(0, places[start]) + written + source.slice(places[end - 1]! + 1)
  return textIn(edited, indent) === value ? edited : undefined
}

function textIn(source: string, indent: string): string | undefined {
  try {
    const read = parseYaml(`${indent}k:${source}\n`)
    return isRecord(read) && typeof read.k === 'string' ? read.k : undefined
  } catch {
    return undefined // It may hold an alias.
  }
}

/** Where each sign of the text stands in its source; nothing when signs are written otherwise. */
function placesIn(source: string, text: string): number[] | undefined {
  const header = /^[ \t]*[|>][^\n]*/.exec(source)?.[0].length ?? /^\s*["']?/.exec(source)![0].length
  const places: number[] = []
  let at = header
  for (const char of text.split('')) {
    if (!isBlank(char)) while (at < source.length && isBlank(source[at])) at++
    if (source[at] !== char && !isBlank(char)) return undefined
    places.push(at)
    if (source[at] === char) at++
  }
  return places
}
