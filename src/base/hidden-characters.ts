/** Code with one of these runs otherwise than it reads: they turn the direction of what follows. */
const turning = /[\u061c\u200e\u200f\u202a-\u202e\u2066-\u2069]/

/**
 * With them all that leaves no trace on the screen. Joiners belong to the words of some languages and to pictures, and
 * are hidden only behind Latin letters and signs.
 */
const hidden =
  /[\u061c\u200e\u200f\u202a-\u202e\u2066-\u2069]|[\0-\x08\v\f\x0e-\x1f\x7f-\x9f\xad\u115f\u1160\u180e\u200b\u2060-\u2065\u206a-\u206f\u3164\ufeff\uffa0\ufff9-\ufffb]|\r(?!\n|$)|[\u{e0000}-\u{e007f}]|(?<=[!-~])[\u200c\u200d]/gu

export interface HiddenCharacter {
  /** As Unicode lists it: "U+202E". */
  code: string
  isTurning: boolean
}

export const turnsDirection = (text: string): boolean => turning.test(text)

/** The text in pieces, each hidden character by itself. */
export function visiblePieces(text: string): (string | HiddenCharacter)[] {
  const pieces: (string | HiddenCharacter)[] = []
  let end = 0
  for (const { 0: character, index } of text.matchAll(hidden)) {
    if (index > end) pieces.push(text.slice(end, index))
    const code = character.codePointAt(0)!.toString(16).toUpperCase().padStart(4, '0')
    pieces.push({ code: `U+${code}`, isTurning: turning.test(character) })
    end = index + character.length
  }
  if (end < text.length) pieces.push(text.slice(end))
  return pieces
}
