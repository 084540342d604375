import { isOrderKnown } from '../../base/members'
import { isRecord, type JsonObject } from '../../base/record'
import { changeBetween, editText, type TextChange } from '../../base/text-change'
import { valueAt } from '../json-pointer'
import { arrange, type Part } from './arrange'
import { belowBlock, detachedComments, firstComment, withoutDeepLines } from './comments'
import type { Entry } from './entry'
import { findOrigins } from './find-origins'
import { type FoundEntry, findEntry, findPlace, rootPlace } from './find-place'
import { keysOfChange } from './keys-of-change'
import { type Notation, readNotation } from './notation'
import { type Collection, type Layout, type Place, placeOf, readCollection } from './read-collection'
import { sameValue } from './same-value'
import { writeAnew, writeEntry } from './write-anew'
import { memberNames, writeFlowKey, writeKey } from './write-value'

/**
 * The text with `after` as its content, given that it now holds `before`. Only what differs is written anew, in the
 * notation of its surroundings; all else stays, character for character.
 */
export function updateText(text: string, before: unknown, after: unknown): string {
  const notation: Notation = {
    ...readNotation(text),
    movedText: (value, layout, indent) => movedText(job, value, layout, indent),
    movedComments: (value, indent) => movedComments(job, value, indent),
  }
  const root = rootPlace(text)
  const spelledOut = new Set<string>()
  const job: Job = {
    text,
    notation,
    root,
    before,
    after,
    spelledOut,
    lost: new Set(),
    placed: new Set(),
    anchored: new Map(),
  }
  const quick = notation.json ? updateJson(job) : undefined
  if (quick !== undefined) return quick
  for (;;) {
    job.lost.clear()
    job.placed.clear()
    job.anchored.clear()
    const result = text.slice(0, root.start) + rewrite(job, root, before, after)
    // Aliases of anchors that changed or went would now mean something else, or nothing: write them out as well.
    const lost = [...job.lost].filter((anchor) => !spelledOut.has(anchor) && text.includes(`*${anchor}`))
    if (lost.length === 0) return result
    for (const anchor of lost) spelledOut.add(anchor)
  }
}

interface Job {
  text: string
  notation: Notation
  root: Place
  before: unknown
  after: unknown
  /** Anchors whose aliases are replaced by what they stand for. */
  spelledOut: ReadonlySet<string>
  /** Anchors that changed or went. */
  lost: Set<string>
  /** What the anchors above stand for now. */
  anchored: Map<string, unknown>
  /** Found when something new is written: it may have stood elsewhere before. */
  origins?: ReturnType<typeof findOrigins>
  /** Objects whose text has moved already. */
  placed: Set<unknown>
}

/** Where an object of the old text stands. */
interface Origin extends FoundEntry {
  keys: string[]
  value: JsonObject
}

const quicklyParsed = 500_000

/**
 * In a JSON text, the indentation of lines leads to a single change much faster than reading all that stands before it.
 * It may mislead, so what stands there is checked.
 */
function updateJson(job: Job): string | undefined {
  const { text, root, before, after } = job
  const keys = keysOfChange(before, after) ?? []
  const place = findPlace(text, root, keys, true)
  if (!place) return undefined
  const old = valueAt(before, keys)
  const now = valueAt(after, keys)
  if (place.end - place.start > quicklyParsed) {
    return appendMembers(job, place, old, now) ?? changeMembers(job, place, old, now)
  }
  if (!holdsJson(text, place, old)) return undefined
  return replace(text, place, rewrite(job, place, old, now))
}

/** A long text is not put together: whoever follows asks what has changed. */
function replace(text: string, { start, end }: Pick<Place, 'start' | 'end'>, written: string): string {
  const change = changeBetween(text.slice(start, end), written)
  return editText(text, { ...change, start: start + change.start, end: start + change.end })
}

function holdsJson(text: string, { start, end }: Pick<Place, 'start' | 'end'>, value: unknown): boolean {
  try {
    return sameValue(JSON.parse(text.slice(start, end)), value)
  } catch {
    return false
  }
}

/** New members at the end of a large object, a schema among all others say, need only the member above them. */
function appendMembers(
  { text, notation }: Job,
  place: Place,
  before: unknown,
  after: unknown,
): string | undefined {
  if (!isRecord(before) || !isRecord(after) || isOrderKnown(after)) return undefined
  const names = Object.keys(before)
  const all = Object.keys(after)
  if (!names.every((name, index) => name === all[index] && before[name] === after[name])) return undefined
  const collection = readCollection(text, place, true)
  const last = collection?.entries.at(-1)
  if (collection?.layout !== 'lines' || collection.entries.length !== names.length) return undefined
  if (!last?.key || last.key !== names.at(-1)) return undefined
  if (!holdsJson(text, { start: last.value, end: last.end }, before[last.key])) return undefined
  const added = all
    .slice(names.length)
    .map((name) => writeEntry(collection, name, after[name], notation))
    .map((entry) => `,${notation.lineBreak}${collection.indent}${entry}`)
  return editText(text, { start: last.end, end: last.end, inserted: added.join('') })
}

/** Changes in many places of a large object, operations that get another tag say, need only the members they reach. */
function changeMembers(job: Job, place: Place, before: unknown, after: unknown): string | undefined {
  const changes = changesWithin(job, place, before, after)
  if (!changes?.length) return undefined
  const { start } = changes[0]!
  let end = start
  let inserted = ''
  for (const change of changes) {
    inserted += job.text.slice(end, change.start) + change.inserted
    end = change.end
  }
  return editText(job.text, { start, end, inserted })
}

/** In the order of the text. */
function changesWithin(job: Job, place: Place, before: unknown, after: unknown): TextChange[] | undefined {
  if (before === after) return []
  const { start, end } = place
  if (end - start <= quicklyParsed) {
    const isFound = holdsJson(job.text, place, before)
    return isFound ? [{ start, end, inserted: rewrite(job, place, before, after) }] : undefined
  }
  if (!isRecord(before) || !isRecord(after) || isOrderKnown(after)) return undefined
  const names = Object.keys(before).join('\n')
  const collection = readCollection(job.text, place, true)
  const found = collection?.entries.map(({ key }) => key).join('\n')
  if (!collection || found !== names || Object.keys(after).join('\n') !== names) return undefined
  const changes: TextChange[] = []
  for (const entry of collection.entries) {
    const inner = changesWithin(job, placeOf(collection, entry), before[entry.key!], after[entry.key!])
    if (!inner) return undefined
    changes.push(...inner)
  }
  return changes
}

function rewrite(job: Job, place: Place, before: unknown, after: unknown): string {
  const source = job.text.slice(place.start, place.end)
  const isSame = sameValue(before, after)
  if (isSame && !holdsAlias(job, source)) return source
  const alias = /^\s*\*([^\s,[\]{}]+)\s*(?:#.*)?$/.exec(source)?.[1]
  if (alias !== undefined && job.anchored.has(alias) && sameValue(job.anchored.get(alias), after))
    return source
  const found = readParts(job, place, before, after)
  if (found) {
    const { anchor } = found.collection
    if (anchor && !isSame) job.lost.add(anchor)
    if (anchor) job.anchored.set(anchor, after)
    return assemble(job, place, found.collection, found.parts)
  }
  // A plain text that happens to hold "*name".
  const isScalar = !isRecord(after) && !Array.isArray(after)
  if (isSame && isScalar && !/^\s*\*/.test(source)) return source
  dropAnchors(job, source)
  const isFilled = typeof after === 'object' && after !== null
  return writeAnew(job.text, place, after, job.notation, isFilled ? commentsLeft(job, place) : [])
}

/**
 * The comments in a block that gets its first entry or loses its last one, on lines of their own: they tell of the whole
 * of it. Those at an entry go with that.
 */
function commentsLeft({ text, notation }: Job, place: Place): string[] {
  if (notation.json || place.holder !== 'member' || place.layout !== 'block') return []
  const source = text.slice(place.start, place.end)
  const commentsIn = (lines: string) => (lines.match(/(?<=\n[ \t]*)#.*/g) ?? []).map((line) => line.trimEnd())
  const { entries = [], start = 0 } = readCollection(text, place) ?? {}
  if (entries.length === 0) {
    const isEmpty = /^(?:\{\s*\}|\[\s*\])?$/.test(source.replace(/(?<!\S)#.*/g, '').trim())
    return isEmpty ? commentsIn(source) : []
  }
  const gaps = entries.map((entry, index) => text.slice(entries[index - 1]?.end ?? start, entry.start))
  return [...gaps.map(detachedComments), text.slice(entries.at(-1)!.end, place.end)].flatMap(commentsIn)
}

/** The collection in the place, if `after` can be made from its entries. */
function readParts(job: Job, place: Place, before: unknown, after: unknown) {
  const collection = readCollection(job.text, place)
  if (!collection || collection.entries.length === 0) return undefined
  const merged = collection.entries.find(({ key }) => key === '<<')
  const losesMerged = merged !== undefined && holdsAlias(job, job.text.slice(merged.value, merged.end))
  const parts = arrange(collection, before, after, losesMerged)
  return parts && parts.length > 0 ? { collection, parts } : undefined
}

/** Whether the source may refer to an anchor whose aliases are to be written out. */
const holdsAlias = (job: Job, source: string): boolean =>
  [...job.spelledOut].some((anchor) => source.includes(`*${anchor}`))

function dropAnchors(job: Job, source: string): void {
  if (job.notation.json) return
  for (const [, anchor] of source.matchAll(/(?<![^\s,[{])&([^\s,[\]{}]+)/g)) job.lost.add(anchor!)
}

/** The anchors of entries that go, or come to stand below others, which may refer to them. */
function dropMovedAnchors(job: Job, entries: Entry[], parts: Part[]): void {
  const kept = new Set(parts.map(({ index }) => index))
  const moved = entries.filter((_, index) => !kept.has(index))
  let lowest = -1
  for (const { index = lowest } of parts) {
    if (index < lowest) moved.push(entries[index]!)
    lowest = Math.max(lowest, index)
  }
  for (const { start, end } of moved) dropAnchors(job, job.text.slice(start, end))
}

/** Where an object stood before it left its place. */
function findOrigin(job: Job, value: unknown): Origin | undefined {
  // An empty one looks the same everywhere.
  if (!isRecord(value) || memberNames(value).length === 0 || job.placed.has(value)) return undefined
  job.origins ??= findOrigins(job.before, job.after)
  const object = job.origins.get(value)
  const found = object && findEntry(job.text, job.root, object.keys)
  return found && { ...found, ...object }
}

/** The text of an object that left its place and now is `value`, as it stands in the new one. */
function movedText(job: Job, value: unknown, layout: Layout, indent: string): string | undefined {
  const origin = findOrigin(job, value)
  const place = origin && placeOf(origin.collection, origin.entry)
  if (place?.holder !== 'member') return undefined
  const source = job.text.slice(place.start, place.end)
  const isOther = place.layout !== layout
  // Brackets may stand anywhere, and are worth it for their comments.
  if (isOther && (job.notation.json || !/^\s*[{[]/.test(source) || !source.includes('#'))) return undefined
  // It is written out wherever an alias stood for it: its comments would multiply.
  if (!job.notation.json && /^\s*&/.test(source)) return undefined
  // An alias must not come to stand before its anchor.
  const aliases = job.notation.json ? [] : aliasesIn(source)
  const moving = { ...job, spelledOut: new Set([...job.spelledOut, ...aliases]) }
  job.placed.add(value)
  const written = rewrite(moving, place, origin!.value, value)
  if (!isOther) return written.replaceAll(`\n${place.indent}`, `\n${indent}`)
  // The lines begin where somebody has put them; the last may be no more than the bracket that closes.
  const lines = written.match(/(?<=\n) *(?=[^\s\]}])/g) ?? []
  const least = Math.min(...lines.map(({ length }) => length))
  return written.replace(/\n( *)/g, (_, { length }: string) => {
    const deeper = length < least ? '' : job.notation.step + ' '.repeat(length - least)
    return `\n${indent}${deeper}`
  })
}

/** The comments right above an object that moves go with it, and those at what held nothing else. */
function movedComments(job: Job, value: unknown, indent: string): string {
  const origin = findOrigin(job, value)
  // Its name may stay, for something else, and keep them.
  if (!origin || (origin.collection.kind === 'map' && valueAt(job.after, origin.keys) !== undefined))
    return ''
  const holderKeys = origin.keys.slice(0, -1)
  const isLast = holderKeys.length > 0 && valueAt(job.after, holderKeys) === undefined
  const holder = isLast && findEntry(job.text, job.root, holderKeys)
  return [...(holder ? commentsAt(job, holder) : []), ...commentsAbove(job, origin)]
    .map((comment) => comment.trimEnd() + job.notation.lineBreak + indent)
    .join('')
}

function commentsAbove(job: Job, { collection, entry }: FoundEntry): string[] {
  if (collection.layout === 'line') return []
  const above = collection.entries[collection.entries.indexOf(entry) - 1]
  const gap = job.text.slice(above?.end ?? collection.start, entry.start)
  const own = collection.layout === 'lines' ? linesWithin(gap) : gap.slice(detachedComments(gap).length)
  return own.match(/#.*/g) ?? []
}

/** Above it and beside its name. */
function commentsAt(job: Job, found: FoundEntry): string[] {
  const beside = firstComment(job.text.slice(found.entry.value, found.entry.end)).trim()
  return [...commentsAbove(job, found), ...(beside ? [beside] : [])]
}

/** The lines of a gap that belong to neither of the entries around it. */
const linesWithin = (gap: string): string => gap.slice(gap.indexOf('\n') + 1, gap.lastIndexOf('\n') + 1)

const aliasesIn = (source: string): string[] =>
  [...source.matchAll(/(?<![^\s,[{])\*([^\s,[\]{}]+)/g)].map(([, name]) => name!)

function assemble(job: Job, place: Place, collection: Collection, parts: Part[]): string {
  const { text, notation } = job
  const { entries, start, layout, indent } = collection
  const isBlock = layout === 'block'
  /** What stands between an entry and the one before: line breaks, comments, indentation, comma. */
  const gap = (index: number) =>
    text.slice(index === 0 ? start : entries[index - 1]!.end, entries[index]!.start)
  const firstGap = gap(0)
  // Otherwise the first entry is special: no comma before it, or it follows a dash or the start of the text.
  const isUniform = isBlock && firstGap !== ''
  const gapAbove = (index: number | undefined, isFirst: boolean): string => {
    if (index !== undefined && (isUniform || (index === 0) === isFirst)) return gap(index)
    if (layout === 'lines') {
      const begin = isFirst ? firstGap.slice(0, firstGap.indexOf('\n') + 1) : `,${notation.lineBreak}`
      return begin + (index === undefined ? '' : linesWithin(gap(index))) + indent
    }
    if (isFirst && !isUniform) return isBlock && index && gap(index).includes('#') ? gap(index) : firstGap
    return isBlock ? notation.lineBreak + indent : `,${notation.space}`
  }

  dropMovedAnchors(job, entries, parts)
  const keyText = (entry: Entry, key?: string): string => {
    if (key === entry.key) return text.slice(entry.start, entry.value)
    return isBlock ? writeKey(key!, notation, indent, entry.isLong) : writeFlowKey(key!, notation)
  }
  const kept = new Set(parts.map(({ index }) => index))
  let next = 0
  const leftAbove = (index: number): string => {
    let comments = ''
    for (; next < index; next++) if (isBlock && !kept.has(next)) comments += detachedComments(gap(next))
    return comments
  }

  let result = text.slice(place.start, start)
  /** The entry above, and whether it is what it was. */
  let written = ''
  let isSettled = true
  let previous = -1
  for (const [position, { index, key, before, after }] of parts.entries()) {
    const left = leftAbove(index ?? 0)
    const above = left + (left && position === 0 && !isUniform ? indent : gapAbove(index, position === 0))
    if (index !== previous + 1) result += belowBlock(written, withoutDeepLines(above, indent))
    else result += isSettled ? above : belowBlock(written, above)
    previous = index ?? entries.length
    isSettled = before === after
    written =
      index === undefined
        ? writeEntry(collection, key, after, notation)
        : keyText(entries[index]!, key) + rewrite(job, placeOf(collection, entries[index]!), before, after)
    result += written
  }
  const left = withoutDeepLines(leftAbove(entries.length), indent)
  const below = belowBlock(written, left + text.slice(entries.at(-1)!.end, place.end))
  // The blank line that ends a "|+" text needs a line break now that nothing follows.
  return result + (place.holder === 'root' && !below && written.endsWith('\n') ? notation.lineBreak : below)
}
