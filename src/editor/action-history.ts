import { editText, noteChange, partOf, type TextChange, wholeChangeBetween } from '../base/text-change'

/** What was changed beside the editor: in the explorer, the reference or by the assistant. */
export interface Action {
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

/** Where the user was in a document when its last editor was closed, and its text then. */
export interface Place {
  /** As only that kind of editor knows it. */
  view?: unknown
  text?: string
  /** What it was at the steps of a kind of editor that can't hold each text as it is. */
  sources?: Map<number, string>
}
const places = new Map<string, Place>()

/** Each editor of a document writes into the same one. */
export function placeIn(documentId: string): Place {
  const place = places.get(documentId) ?? {}
  places.set(documentId, place)
  return place
}

/** The document is gone. An editor that closes later writes into a place that nobody looks for. */
export function forgetHistory(documentId: string): void {
  histories.delete(documentId)
  places.delete(documentId)
}

/** An editor that comes later takes every step once: together they must not be much to read. */
const maxActions = (length: number) => Math.min(100, Math.max(5, Math.floor(100_000_000 / length)))

export const changeOf = ({ start, removed, inserted }: Action): TextChange => ({
  start,
  end: start + removed.length,
  inserted,
})
export const inverse = ({ start, removed, inserted }: Action): Action => ({
  start,
  removed: inserted,
  inserted: removed,
})

/** A part of a text holds on to the whole of it, 13 MB perhaps; its copy does not. Most of a text is no part. */
const copy = (part: string, whole: string): string =>
  part.length * 2 > whole.length ? part : ` ${part}`.slice(1)

export function actionBetween(before: string, after: string): Action {
  const { start, end, inserted } = wholeChangeBetween(before, after)
  return { start, removed: copy(partOf(before, start, end), before), inserted: copy(inserted, after) }
}

/** Remembers an action, so that one undo takes back it alone, whether or not an editor shows the document. */
export function recordAction(documentId: string, before: string, after: string): void {
  if (before === after) return
  const action = actionBetween(before, after)
  noteChange(before, changeOf(action), after)
  const known = histories.get(documentId)
  const done = known?.text === before ? known.done.slice(1 - maxActions(after.length)) : []
  histories.set(documentId, { text: after, done: [...done, action], undone: [] })
}

/** The text without its last action; undefined when there is none, or somebody has typed since. */
export function undoAction(documentId: string, text: string): string | undefined {
  const history = histories.get(documentId)
  const action = history?.text === text ? history.done.pop() : undefined
  if (!history || !action) return undefined
  history.undone.push(action)
  history.text = editText(text, changeOf(inverse(action)))
  return history.text
}

export function redoAction(documentId: string, text: string): string | undefined {
  const history = histories.get(documentId)
  const action = history?.text === text ? history.undone.pop() : undefined
  if (!history || !action) return undefined
  history.done.push(action)
  history.text = editText(text, changeOf(action))
  return history.text
}

/** The actions that led to `text`, oldest first: those since `start`, and nothing if they did not begin there. */
export function actionsUpTo(documentId: string, text: string, start?: string): Action[] {
  const history = histories.get(documentId)
  const end = history && actionsBefore(history, text)
  const begin = start === undefined ? 0 : history && actionsBefore(history, start)
  return end === undefined || begin === undefined ? [] : history!.done.slice(begin, end)
}

/** How many led to a text, unless none ever did. */
function actionsBefore({ text: latest, done }: History, text: string): number | undefined {
  // Put together, each state of a long text would hold up the page.
  let pieces = [latest]
  for (let count = done.length; ; count--) {
    if (isText(pieces, text)) return count
    if (count === 0) return undefined
    const change = changeOf(inverse(done[count - 1]!))
    pieces = [...cut(pieces, 0, change.start), change.inserted, ...cut(pieces, change.end)]
  }
}

function cut(pieces: string[], start: number, end = Number.POSITIVE_INFINITY): string[] {
  let at = 0
  return pieces.flatMap((piece) => {
    const part = piece.slice(Math.max(0, start - at), Math.max(0, end - at))
    at += piece.length
    return part ? [part] : []
  })
}

function isText(pieces: string[], text: string): boolean {
  if (pieces.reduce((length, piece) => length + piece.length, 0) !== text.length) return false
  let end = 0
  return pieces.every((piece) => {
    end += piece.length
    return text.slice(end - piece.length, end) === piece
  })
}
