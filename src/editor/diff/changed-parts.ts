import { commonEnd, commonStart } from '../../base/common-ends'

/** Some lines of a text, with the number that each has there; what was left out has none. */
export interface Excerpt {
  text: string
  lineNumbers: (number | undefined)[]
}

export interface ChangedParts {
  original: Excerpt
  modified: Excerpt
}

interface Range {
  start: number
  end: number
}

/** Shown around a change, but not more characters than this: some documents have no line breaks. */
const surroundings = { lines: 8, characters: 1000 }
/** Nobody reads more, and the editor would take its time again. */
const mostParts = 200
const longestExcerpt = 200_000
/** How far after a change the texts are expected to meet again. */
const reach = 50_000
/** Texts that are the same for so long have met. */
const meeting = 100

/**
 * What differs between two texts, however long they are: whole stretches of them are compared at once, and only where
 * they part is looked at closer. What is left out is the same in both.
 */
export function changedParts(original: string, modified: string): ChangedParts {
  const parts: [Range, Range][] = []
  let [at, own] = [0, 0]
  while (parts.length < mostParts) {
    const same = commonStart(original.slice(at), modified.slice(own))
    const after = linesAfter(original, at, same)
    const last = parts.at(-1)
    for (const range of last ?? []) range.end += after
    at += same
    own += same
    if (at === original.length && own === modified.length) break

    const before = linesBefore(original, at, same)
    const [end, ownEnd] = nextMeeting(original, at, modified, own)
    if (last && before + after >= same) {
      last[0].end = end
      last[1].end = ownEnd
    } else {
      parts.push([
        { start: at - before, end },
        { start: own - before, end: ownEnd },
      ])
    }
    at = end
    own = ownEnd
  }
  const excerptOf = (text: string, side: 0 | 1) =>
    excerpt(
      text,
      parts.map((part) => part[side]),
    )
  return { original: excerptOf(original, 0), modified: excerptOf(modified, 1) }
}

/** The nearest place after a difference from which both texts go on alike. */
function nextMeeting(a: string, at: number, b: string, own: number): [number, number] {
  const within = b.slice(own, own + reach)
  const starts = /[\n,]/g
  starts.lastIndex = at
  for (let found = starts.exec(a); found && found.index < at + reach; found = starts.exec(a)) {
    const place = within.indexOf(a.slice(found.index, found.index + meeting))
    if (place >= 0) return [found.index, own + place]
  }
  const same = commonEnd(a, b, Math.min(a.length - at, b.length - own))
  return [a.length - same, b.length - same]
}

/** How long the lines before a place are; `most` is what both texts have in common there. */
function linesBefore(text: string, at: number, most: number): number {
  const near = text.slice(at - Math.min(most, surroundings.characters), at)
  return near.split('\n').slice(-surroundings.lines).join('\n').length
}

function linesAfter(text: string, at: number, most: number): number {
  const near = text.slice(at, at + Math.min(most, surroundings.characters))
  return near.split('\n').slice(0, surroundings.lines).join('\n').length
}

function excerpt(text: string, ranges: Range[]): Excerpt {
  const lines: string[] = []
  const lineNumbers: (number | undefined)[] = []
  let [counted, number, room] = [0, 1, longestExcerpt]
  for (const { start, end } of ranges) {
    if (room <= 0) break
    number += lineBreaks(text, counted, start)
    counted = start
    if (lines.length > 0) {
      lines.push('⋯')
      lineNumbers.push(undefined)
    }
    for (const [index, line] of text
      .slice(start, Math.min(end, start + room))
      .split('\n')
      .entries()) {
      // One that is endless would be cut: it is broken behind its commas.
      for (const piece of line.length > 2000 ? line.match(/[^,]{1,1000},?|,/g)! : [line]) {
        lines.push(piece)
        lineNumbers.push(number + index)
      }
    }
    room -= end - start
  }
  return { text: lines.join('\n'), lineNumbers }
}

function lineBreaks(text: string, start: number, end: number): number {
  let count = 0
  for (let at = text.indexOf('\n', start); at >= 0 && at < end; at = text.indexOf('\n', at + 1)) count++
  return count
}
