import { createContext, useContext } from 'react'
import { nameBefore } from '../../openapi/secrets/name-before'
import { type KeptWords, piecesOf } from '../../request/model/kept-words'
import { Toolbar } from '../../ui-kit/toolbar'

export interface WordKeeper {
  kept: KeptWords
  /** @param name what the place calls it */
  toggle: (word: string, name?: string) => void
}

/** Where a definition is about to be written, its writer can still keep words of it. */
export const WordKeeperContext = createContext<WordKeeper | undefined>(undefined)

/** Nobody reads more word by word. */
const longestRead = 4000

/** A text that others will read, in which each word can be kept from them. */
export function OpenText({ text, label }: { text: string; label: string }) {
  const keeper = useContext(WordKeeperContext)
  if (!keeper) return text
  const { kept, toggle } = keeper
  const wordOf = new Map([...kept].map(([word, name]) => [name, word]))
  let next = 0
  return (
    <Toolbar aria-label={label}>
      {piecesOf(text.slice(0, longestRead)).map(({ text: piece, is }, index) => {
        const at = next
        next += piece.length
        const word = is === 'word' ? piece : is === 'variable' && wordOf.get(piece.replace(/[{}<>]/g, ''))
        if (!word) return piece
        return (
          <button
            key={index}
            type="button"
            aria-pressed={word !== piece}
            onClick={() => toggle(word, nameBefore(text, at))}
          >
            {piece}
          </button>
        )
      })}
      {text.slice(longestRead)}
    </Toolbar>
  )
}
