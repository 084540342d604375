import { commonEnd, commonStart } from './common-ends'
import { readerOf } from './joined-text'

/** What makes one text of another: `inserted` takes the place of what stands from `start` to `end`. */
export interface TextChange {
  start: number
  end: number
  inserted: string
}

export const applyTextChange = (text: string, { start, end, inserted }: TextChange): string =>
  text.slice(0, start) + inserted + text.slice(end)

// The engine copies a text that was put together as a whole, 13 MB perhaps, for the first who looks into it. What
// follows the typing asks here instead: the latest states of a text under edit are known as changes of one beginning.
let base = ''
let states: { text: string; change: TextChange }[] = []
/** Nobody who follows is further behind. */
const maxStates = 8

/** Answers the changed text, and knows it from now on. Who goes a step back, or forth again, gets the very text back. */
export function editText(before: string, change: TextChange): string {
  const last = base === before ? undefined : states.find((state) => state.text === before)?.change
  if (last && takesBack(change, last)) return base
  const known = base === before ? states.find((state) => isSame(state.change, change)) : undefined
  if (known) return known.text
  const text = applyTextChange(before, change)
  noteChange(before, change, text)
  return text
}

/** For who has found out what made one text of another. */
export function noteChange(before: string, change: TextChange, text: string) {
  if (base !== before) {
    base = before
    states = []
  }
  states = [{ text, change }, ...states].slice(0, maxStates)
}

/** Frees the states of a text when all of them are such. */
export function forgetStates(isGone: (text: string) => boolean) {
  if (!isGone(base) || !states.every(({ text }) => isGone(text))) return
  base = ''
  states = []
}

const isSame = (a: TextChange, b: TextChange) =>
  a.start === b.start && a.end === b.end && a.inserted === b.inserted

const takesBack = ({ start, end, inserted }: TextChange, last: TextChange) =>
  start === last.start &&
  end === last.start + last.inserted.length &&
  inserted === base.slice(last.start, last.end)

function stateOf(text: string): TextChange | undefined {
  const known = states.find((state) => state.text === text)?.change
  return known ?? (text === base ? { start: base.length, end: base.length, inserted: '' } : undefined)
}

/** `text.slice(start, end)`. */
export function partOf(text: string, start: number, end: number): string {
  const change = stateOf(text)
  if (!change) return readerOf(text).slice(start, end)
  const { inserted } = change
  const stop = change.start + inserted.length
  const shift = change.end - stop
  return (
    base.slice(start, Math.min(end, change.start)) +
    inserted.slice(Math.max(0, start - change.start), Math.max(0, end - change.start)) +
    base.slice(Math.max(start, stop) + shift, Math.max(end, stop) + shift)
  )
}

export function changeBetween(before: string, after: string): TextChange {
  const [old, own] = [stateOf(before), stateOf(after)]
  if (old && own) {
    const changes = [old, own].filter((change) => change.start < change.end || change.inserted)
    const start = Math.min(base.length, ...changes.map((change) => change.start))
    const rest = base.length - Math.max(start, ...changes.map((change) => change.end))
    return { start, end: before.length - rest, inserted: partOf(after, start, after.length - rest) }
  }
  const start = commonStart(before, after)
  const same = commonEnd(before, after, Math.min(before.length, after.length) - start)
  return { start, end: before.length - same, inserted: after.slice(start, after.length - same) }
}

/** The same for who can't exchange half a character, or half a line end. */
export function wholeChangeBetween(before: string, after: string): TextChange {
  let { start, end, inserted } = changeBetween(before, after)
  const first = partOf(before, Math.max(0, start - 1), start)
  if (/[\r\uD800-\uDBFF]/.test(first)) {
    start--
    inserted = first + inserted
  }
  const last = partOf(before, end, end + 1)
  const isCut =
    /[\uDC00-\uDFFF]/.test(last) ||
    (last === '\n' && /\r/.test(partOf(before, end - 1, end) + inserted.slice(-1)))
  return isCut ? { start, end: end + 1, inserted: inserted + last } : { start, end, inserted }
}
