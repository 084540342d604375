import type { Steps } from './steps'

export type ReadableText = Pick<string, 'length' | 'charCodeAt' | 'indexOf' | 'slice'>

/**
 * A long text that arrived in pieces. The engine copies the whole, 100 MB perhaps, for the first who looks into it, and
 * the page stands still as long.
 */
class JoinedText implements ReadableText {
  readonly length: number
  readonly #pieces: string[]
  /** The piece read last, where it begins, and its place among them. */
  #piece: string
  #start = 0
  #index = 0

  constructor(pieces: string[]) {
    this.#pieces = pieces
    this.#piece = pieces[0]!
    this.length = pieces.reduce((length, piece) => length + piece.length, 0)
  }

  charCodeAt(at: number): number {
    const code = this.#piece.charCodeAt(at - this.#start)
    if (!Number.isNaN(code) || !this.#turnTo(at)) return code
    return this.#piece.charCodeAt(at - this.#start)
  }

  indexOf(sign: string, from: number): number {
    for (let at = from; this.#turnTo(at); at = this.#start + this.#piece.length) {
      const found = this.#piece.indexOf(sign, at - this.#start)
      if (found >= 0) return this.#start + found
    }
    return -1
  }

  slice(start: number, end = this.length): string {
    let text = ''
    for (let at = start; at < end && this.#turnTo(at); at = this.#start + this.#piece.length) {
      text += this.#piece.slice(at - this.#start, end - this.#start)
    }
    return text
  }

  /** The piece in which a place lies, and where that begins: for who looks at every character. */
  pieceAt(at: number): { piece: string; start: number } | undefined {
    return this.#turnTo(at) ? { piece: this.#piece, start: this.#start } : undefined
  }

  /** False for a place outside of the text. */
  #turnTo(at: number): boolean {
    if (at < 0 || at >= this.length) return false
    while (at < this.#start) {
      this.#piece = this.#pieces[--this.#index]!
      this.#start -= this.#piece.length
    }
    while (at >= this.#start + this.#piece.length) {
      this.#start += this.#piece.length
      this.#piece = this.#pieces[++this.#index]!
    }
    return true
  }
}

/** The script of the window and the page are programs of their own that hand texts to each other. */
const shared = globalThis as { joinedTexts?: { text: string; reader: JoinedText }[] }
/** Each keeps its pieces in memory. */
const maxKnown = 3

/** What is copied without a long pause. Whoever looks into it or edits it then has nothing more to pay. */
const quicklyCopied = 20_000_000

/** The text of all pieces. */
export function* joinText(pieces: string[], maxCopied = quicklyCopied): Steps<string> {
  const reader = new JoinedText(pieces)
  if (reader.length <= maxCopied) {
    const text = pieces.join('')
    // What the page does with it is work enough for another turn.
    yield
    return text
  }
  const text = pieces.reduce((before, piece) => before + piece, '')
  shared.joinedTexts = [{ text, reader }, ...(shared.joinedTexts ?? [])].slice(0, maxKnown)
  return text
}

const known = (text: string) => shared.joinedTexts?.find((joined) => joined.text === text)?.reader

/** For who only reads parts of a text that may just have arrived. */
export const readerOf = (text: string): ReadableText => known(text) ?? text

/** For who reads all of it. */
export const inPieces = (text: string): JoinedText => known(text) ?? new JoinedText([text])

/** For texts that nobody reads any more, or that somebody edits: those are put together anyway. */
export function forgetPieces(isGone: (text: string) => boolean) {
  shared.joinedTexts = shared.joinedTexts?.filter(({ text }) => !isGone(text))
}
