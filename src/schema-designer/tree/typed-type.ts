import { HeldEdit } from '../../base/held-edits'
import type { SchemaTreeNode } from '../model/flatten-schema-tree'
import { declaredType, type SchemaTreeType } from '../model/tree-types'

/**
 * A type that is chosen by typing, as in a native list. The word counts once its typing pauses or another key ends it:
 * whoever goes on with the next name, or writes "string" in full, passes by no other types.
 */
export class TypedType {
  #word = ''
  #id = ''
  #isChosen = true
  readonly #held: HeldEdit

  /** @param choose answers whether the word means a type */
  constructor(choose: (id: string, word: string) => boolean) {
    this.#held = new HeldEdit(() => {
      const word = this.#word
      this.#word = ''
      this.#isChosen = choose(this.#id, word)
    })
  }

  type(letter: string, { id }: SchemaTreeNode) {
    this.#word += letter.toLowerCase()
    this.#id = id
    this.#held.hold({ pause: 400, longest: 5000 })
  }

  /** Answers whether a word ended here that means no type. */
  end(): boolean {
    this.#isChosen = true
    this.#held.flush()
    return !this.#isChosen
  }
}

/** The one that begins with the word, or the next one for each time that a single letter was typed. */
export function typeByWord(
  word: string,
  { resolved }: SchemaTreeNode,
  types: readonly SchemaTreeType[],
): SchemaTreeType | undefined {
  const next = types.indexOf(declaredType(resolved) as SchemaTreeType) + 1
  const inTurn = [...types.slice(next), ...types.slice(0, next)]
  const letter = word[0]!
  if (word !== letter.repeat(word.length)) return types.find((type) => type.startsWith(word))
  const possible = inTurn.filter((type) => type.startsWith(letter))
  return possible[(word.length - 1) % possible.length]
}
