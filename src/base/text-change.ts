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

/** Answers the changed text, and knows it from now on. */
export function editText(before: string, change: TextChange): string {
  const text = applyTextChange(before, change)
  if (base !== before) {
    base = before
    states = []
  }
  states = [{ text, change }, ...states].slice(0, maxStates)
  return text
}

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
    const isSame = (change: TextChange) => change.start === change.end && !change.inserted
    const changes = [old, own].filter((change) => !isSame(change))
    const start = Math.min(base.length, ...changes.map((change) => change.start))
    const rest = base.length - Math.max(start, ...changes.map((change) => change.end))
    return { start, end: before.length - rest, inserted: partOf(after, start, after.length - rest) }
  }
  const start = commonStart(before, after)
  const same = commonEnd(before, after, Math.min(before.length, after.length) - start)
  return { start, end: before.length - same, inserted: after.slice(start, after.length - same) }
}
