import { changeBetween } from '../base/text-change'

/** What was changed beside the editor: in the explorer, the reference or by the assistant. */
interface Action {
  start: number
  removed: string
  inserted: string
}

interface History {
  /** After everything that is done. Another text was typed, and then its editor knows how to go back. */
  text: string
  done: Action[]
  undone: Action[]
}

const histories = new Map<string, History>()
/** An editor that comes later takes every step once: together they must not be much to read. */
const maxActions = (length: number) => Math.min(100, Math.max(5, Math.floor(100_000_000 / length)))

const exchange = (text: string, { start, removed, inserted }: Action): string =>
  text.slice(0, start) + inserted + text.slice(start + removed.length)
const inverse = ({ start, removed, inserted }: Action): Action => ({
  start,
  removed: inserted,
  inserted: removed,
})

/** A part of a text holds on to the whole of it, 13 MB perhaps; its copy does not. */
const copy = (part: string): string => ` ${part}`.slice(1)

/** Remembers an action, so that one undo takes back it alone, whether or not an editor shows the document. */
export function recordAction(documentId: string, before: string, after: string): void {
  if (before === after) return
  const { start, end, ...change } = changeBetween(before, after)
  const removed = copy(before.slice(start, end))
  const inserted = copy(change.inserted)
  const known = histories.get(documentId)
  const done = known?.text === before ? known.done.slice(1 - maxActions(after.length)) : []
  histories.set(documentId, { text: after, done: [...done, { start, removed, inserted }], undone: [] })
}

/** The text without its last action; undefined when there is none, or somebody has typed since. */
export function undoAction(documentId: string, text: string): string | undefined {
  const history = histories.get(documentId)
  const action = history?.text === text ? history.done.pop() : undefined
  if (!history || !action) return undefined
  history.undone.push(action)
  history.text = exchange(text, inverse(action))
  return history.text
}

export function redoAction(documentId: string, text: string): string | undefined {
  const history = histories.get(documentId)
  const action = history?.text === text ? history.undone.pop() : undefined
  if (!history || !action) return undefined
  history.done.push(action)
  history.text = exchange(text, action)
  return history.text
}

/** The states that actions led through up to `text`, oldest first: from `start`, if they began there. */
export function statesUpTo(documentId: string, text: string, start?: string): string[] {
  const states = [text]
  const history = histories.get(documentId)
  if (history?.text !== text) return states
  for (const action of history.done.toReversed()) {
    if (states[0] === start) break
    states.unshift(exchange(states[0]!, inverse(action)))
  }
  return states
}
