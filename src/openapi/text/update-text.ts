import { arrange, type Part } from './arrange'
import { type Notation, readNotation } from './notation'
import { type Collection, readCollection, type Slot } from './read-collection'
import { closingEnd, skipBlanks } from './read-flow'
import { sameValue } from './same-value'
import {
  writeBlock,
  writeFlow,
  writeFlowKey,
  writeFlowMember,
  writeItem,
  writeItemValue,
  writeKey,
  writeMember,
  writeMemberValue,
} from './write-value'

/**
 * The text with `after` as its content, given that it now holds `before`. Only what differs is written anew, in the
 * notation of its surroundings; all else stays, character for character.
 */
export function updateText(text: string, before: unknown, after: unknown): string {
  const notation = readNotation(text)
  const end = text.length
  // Byte-order mark, directives and "---".
  const start = /^\uFEFF?(?:(?:[%#].*|[ \t]*)\r?\n)*---(?=\s|$)|^\uFEFF?/.exec(text)![0].length
  const spelledOut = new Set<string>()
  for (;;) {
    const job: Job = { text, notation, spelledOut, lost: new Set() }
    const result =
      text.slice(0, start) +
      rewrite(job, { start, end, holder: 'root', indent: '', layout: 'block' }, before, after)
    // Aliases of anchors that changed or went would now mean something else, or nothing: write them out as well.
    const lost = [...job.lost].filter((anchor) => !spelledOut.has(anchor) && text.includes(`*${anchor}`))
    if (lost.length === 0) return result
    for (const anchor of lost) spelledOut.add(anchor)
  }
}

interface Job {
  text: string
  notation: Notation
  /** Anchors whose aliases are replaced by what they stand for. */
  spelledOut: ReadonlySet<string>
  /** Anchors that changed or went. */
  lost: Set<string>
}

interface Place extends Slot {
  /** Indentation of the entry that holds the value, or of its line when the value stands in brackets. */
  indent: string
  layout: 'block' | 'lines' | 'line'
}

function rewrite(job: Job, place: Place, before: unknown, after: unknown): string {
  const source = job.text.slice(place.start, place.end)
  const same = sameValue(before, after)
  if (same && !holdsAlias(job, source)) return source
  const found = readParts(job, place, before, after)
  if (found) {
    if (found.collection.anchor && !same) job.lost.add(found.collection.anchor)
    return assemble(job, place, found.collection, found.parts)
  }
  // A plain text that happens to hold "*name".
  if (same && typeof after === 'string' && !/^\s*\*/.test(source)) return source
  dropAnchors(job, source)
  return writeAnew(job, place, after)
}

/** The collection in the place, if `after` can be made from its entries. */
function readParts(job: Job, place: Place, before: unknown, after: unknown) {
  for (const trustsLines of job.notation.json ? [true, false] : [false]) {
    const collection = readCollection(job.text, place, trustsLines)
    const parts = collection && arrange(collection, before, after)
    const merged = collection?.entries.find(({ key }) => key === '<<')
    const losesMerged = merged && holdsAlias(job, job.text.slice(merged.value, merged.end))
    if (parts && parts.length > 0 && collection.entries.length > 0 && !losesMerged)
      return { collection, parts }
  }
  return undefined
}

/** Whether the source may refer to an anchor whose aliases are to be written out. */
const holdsAlias = (job: Job, source: string): boolean =>
  [...job.spelledOut].some((anchor) => source.includes(`*${anchor}`))

function dropAnchors(job: Job, source: string): void {
  if (job.notation.json) return
  for (const [, anchor] of source.matchAll(/(?<![^\s,[{])&([^\s,[\]{}]+)/g)) job.lost.add(anchor!)
}

function assemble(job: Job, place: Place, collection: Collection, parts: Part[]): string {
  const { text, notation } = job
  const { entries, flow, kind, start } = collection
  /** What stands between an entry and the one before: line breaks, comments, indentation, comma. */
  const gap = (index: number) =>
    text.slice(index === 0 ? start : entries[index - 1]!.end, entries[index]!.start)
  const firstGap = gap(0)
  // Otherwise the first entry is special: no comma before it, or it follows a dash or the start of the text.
  const alike = !flow && firstGap !== ''
  const layout = !flow ? 'block' : firstGap.includes('\n') ? 'lines' : 'line'
  const indent = flow ? firstGap.slice(firstGap.lastIndexOf('\n') + 1) : ' '.repeat(collection.indent)
  const gapAbove = (index: number | undefined, isFirst: boolean): string => {
    if (index !== undefined && (alike || (index === 0) === isFirst)) return gap(index)
    if (isFirst && !alike) return index && !flow && gap(index).includes('#') ? gap(index) : firstGap
    return (flow ? ',' : '') + (layout === 'line' ? notation.space : notation.lineBreak + indent)
  }

  const kept = new Set(parts.map(({ index }) => index))
  for (const [index, { start, end }] of entries.entries()) {
    if (!kept.has(index)) dropAnchors(job, text.slice(start, end))
  }
  let next = 0
  const leftAbove = (index: number): string => {
    let comments = ''
    for (; next < index; next++) if (!flow && !kept.has(next)) comments += detachedComments(gap(next))
    return comments
  }

  let result = text.slice(place.start, start)
  let previous = -1
  parts.forEach(({ index, key, before, after }, position) => {
    const left = leftAbove(index ?? 0)
    const above = left + (left && position === 0 && !alike ? indent : gapAbove(index, position === 0))
    result += index === previous + 1 ? above : withoutDeepLines(above, indent)
    previous = index ?? entries.length
    if (index === undefined) result += writeEntry(notation, { indent, layout }, key, after)
    else {
      const { key: oldKey, start, value, end } = entries[index]!
      const holder = kind === 'map' ? 'member' : 'item'
      if (key === oldKey) result += text.slice(start, value)
      else result += flow ? writeFlowKey(key!, notation) : writeKey(key!, notation, indent)
      result += rewrite(job, { start: value, end, holder, indent, layout }, before, after)
    }
  })
  return result + leftAbove(entries.length) + text.slice(entries.at(-1)!.end, place.end)
}

/** Below another entry than before, comments and blanks that are indented deeper could become part of its text. */
const withoutDeepLines = (gap: string, indent: string): string =>
  gap.replace(/\n[ \t]+(?=\r?\n)/g, '\n').replace(/\n[ \t]+#/g, `\n${indent}#`)

/** Comments that a blank line sets apart from the entry below them: when that one goes, they stay. */
function detachedComments(gap: string): string {
  const lines = gap.split('\n')
  const blank = lines.findLastIndex((line, index) => index < lines.length - 1 && line.trim() === '')
  const above = lines.slice(0, Math.max(blank, 0))
  return above.some((line) => line.includes('#')) ? `${above.join('\n')}\n` : ''
}

type Surroundings = Pick<Place, 'indent' | 'layout'>

function writeEntry(
  notation: Notation,
  { indent, layout }: Surroundings,
  key: string | undefined,
  value: unknown,
) {
  if (layout === 'block') {
    return key === undefined ? writeItem(value, notation, indent) : writeMember(key, value, notation, indent)
  }
  const margin = layout === 'lines' ? indent : undefined
  return key === undefined
    ? writeFlow(value, notation, margin)
    : writeFlowMember(key, value, notation, margin)
}

function writeAnew({ text, notation }: Job, place: Place, value: unknown): string {
  const { start, end, holder, indent, layout } = place
  const content = skipBlanks(text, start, end)
  const above = text.slice(start, content)
  const old = text.slice(content, end)
  if (holder === 'root') {
    const written =
      old[0] === '{' || old[0] === '['
        ? writeFlow(value, notation, old.includes('\n') ? '' : undefined)
        : (writeBlock(value, notation, '') ?? writeFlow(value, notation))
    const lineEnd = old ? old.slice(old.trimEnd().length) : notation.lineBreak
    return above + (/[^\n]$/.test(above) ? notation.lineBreak : '') + written + lineEnd
  }
  const quoted = inQuotesOf(old, value)
  if (layout !== 'block') {
    const blank = holder === 'member' && !notation.json ? ' ' : ''
    const written = quoted ?? writeFlow(value, notation, layout === 'lines' ? indent : undefined)
    return (above || blank) + written
  }
  const write = holder === 'member' ? writeMemberValue : writeItemValue
  const written = quoted ? ` ${quoted}` : write(value, notation, indent)
  return written.replace(/\r?\n|$/, (lineEnd) => firstComment(text.slice(start, end)) + lineEnd)
}

/** A text takes over the quotes of the one before it, unless it needs escapes or several lines. */
function inQuotesOf(old: string, value: unknown): string | undefined {
  if (typeof value !== 'string' || /[\p{C}\p{Zl}\p{Zp}]/u.test(value)) return undefined
  if (old.startsWith('"')) return JSON.stringify(value)
  return old.startsWith("'") ? `'${value.replaceAll("'", "''")}'` : undefined
}

/** The comment on the line where a value begins, with the blanks before it. */
function firstComment(source: string): string {
  const begin = source.search(/[^ \t]|$/)
  const from = /["'[{]/.test(source.charAt(begin)) ? closingEnd(source, begin) : 0
  const line = /^[^\r\n]*/.exec(source.slice(from))![0]
  const mark = line.search(/[ \t]#/)
  return mark === -1 ? '' : line.slice(line.slice(0, mark + 1).trimEnd().length)
}
