import { mapTexts } from '../../base/map-texts'
import { inBraces } from '../../base/names-in-braces'

/** Words of a request that its user keeps to himself, with the names of the variables that others fill in. */
export type KeptWords = ReadonlyMap<string, string>

export interface Piece {
  text: string
  /** Somebody can tell a word from the rest and keep it; what names another value is none. */
  is: 'word' | 'variable' | 'rest'
}

const signs = String.raw`\s"'\x60{}[\]()<>,;:=?/\\|`
const letter = String.raw`(?:[^${signs}&]|&(?![\w.-]+=))`
/** Each escaped sign is passed over. */
const words = new RegExp(
  String.raw`(\{\{[^{}]*\}\}|<[\w.-]+>)|\\(?:u[\da-f]{4}|.)|(?<!${letter})(${letter}+)(?!${letter}|=|\\*["']?\s*:)`,
  'gi',
)

/** Every word of a text, of JSON or of an address, and what stands between them. */
export function piecesOf(text: string): Piece[] {
  const pieces: Piece[] = []
  let from = 0
  const add = (to: number, is: Piece['is']) => {
    if (to > from) pieces.push({ text: text.slice(from, to), is })
    from = to
  }
  for (const { index, 1: variable, 2: found = '' } of text.matchAll(words)) {
    const told = variable ?? found.replace(/[.!]+$/, '')
    if (!told) continue
    add(index, 'rest')
    add(index + told.length, variable ? 'variable' : 'word')
  }
  add(text.length, 'rest')
  return pieces
}

/** A value, and all that is in it, with the names of their variables in the places of the kept words. */
export function withoutWords(value: unknown, kept: KeptWords): unknown {
  if (kept.size === 0) return value
  const open = (word: string): string => {
    const name = kept.get(word)
    return name === undefined ? word : inBraces(name)
  }
  return mapTexts(
    value,
    (text, name) =>
      // That of a message says how it is written.
      name === 'type'
        ? text
        : piecesOf(text)
            .map((piece) => (piece.is === 'word' ? open(piece.text) : piece.text))
            .join(''),
    (other) => (typeof other === 'number' && kept.has(String(other)) ? open(String(other)) : other),
  )
}
