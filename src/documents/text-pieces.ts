import { changeBetween, partOf } from '../base/text-change'

/** A part of a text as it is stored. */
export interface TextPiece {
  key: string
  length: number
  /** Of what is only a part of the text stored under its key: where it begins there. */
  start?: number
}

/** Small enough to be written again for every edit, large enough to keep the list of a long text short. */
const longestPiece = 32_768

export const readPiece = (stored: string, { start, length }: TextPiece): string =>
  start === undefined ? stored : stored.slice(start, start + length)

/**
 * Cuts a text into pieces for storing. Pieces of the text stored before that lie outside the change stay as they
 * are, so a key press in 13 MB writes a few thousand characters. `fresh` are those still to be written.
 */
export function cutIntoPieces(
  text: string,
  before: { text: string; pieces: TextPiece[] },
  newKey: () => string,
): { pieces: TextPiece[]; fresh: Map<string, string> } {
  const change = changeBetween(before.text, text)
  let start = 0
  let first = 0
  // What is typed at the end of a piece goes into it: else every pause in typing would leave a piece of its own.
  while (first < before.pieces.length && start + before.pieces[first]!.length < change.start) {
    start += before.pieces[first++]!.length
  }
  const sameAtEnd = before.text.length - change.end
  let end = 0
  let last = before.pieces.length
  while (last > first && end + before.pieces[last - 1]!.length <= sameAtEnd) {
    end += before.pieces[--last]!.length
  }
  // A long one that is changed somewhere stays for the most part.
  const head = last > first ? keptOf(before.pieces[first]!, change.start - start - 1) : undefined
  const tail = last > first ? keptOf(before.pieces[last - 1]!, sameAtEnd - end, true) : undefined
  start += head?.length ?? 0
  end += tail?.length ?? 0

  const fresh = new Map<string, string>()
  const changed: TextPiece[] = []
  const middle = text.length - end - start
  const length = Math.ceil(middle / Math.ceil(middle / longestPiece))
  for (let at = start; at < start + middle; at += length) {
    const part = partOf(text, at, Math.min(at + length, start + middle))
    const key = newKey()
    fresh.set(key, part)
    changed.push({ key, length: part.length })
  }
  const kept = (piece: TextPiece | undefined) => (piece ? [piece] : [])
  return {
    pieces: [
      ...before.pieces.slice(0, first),
      ...kept(head),
      ...changed,
      ...kept(tail),
      ...before.pieces.slice(last),
    ],
    fresh,
  }
}

/** What remains of a piece when so much of it stays the same: a whole number of usual ones. */
function keptOf({ key, start = 0, length }: TextPiece, same: number, atEnd = false): TextPiece | undefined {
  const rest = Math.floor(same / longestPiece) * longestPiece
  if (rest <= 0) return undefined
  return { key, start: atEnd ? start + length - rest : start, length: rest }
}
