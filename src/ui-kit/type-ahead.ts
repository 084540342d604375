import { useRef } from 'react'

/** What follows sooner belongs to what was typed before. */
export const pause = 600
const letters = new Intl.Collator(undefined, { usage: 'search', sensitivity: 'base' })

type KeyPress = Pick<KeyboardEvent, 'key' | 'timeStamp' | 'ctrlKey' | 'metaKey' | 'altKey'>

/** Answers what was typed in one go, with the key that is given; undefined where the key writes nothing. */
export function useTypedText(): (press: KeyPress) => string | undefined {
  const typed = useRef({ text: '', time: 0 })
  return ({ key, timeStamp, ctrlKey, metaKey, altKey }) => {
    // When it was pressed counts, not when a busy page hears of it.
    const begun = timeStamp - typed.current.time < pause ? typed.current.text : ''
    if (key.length !== 1 || ctrlKey || metaKey || altKey || (key === ' ' && !begun)) return undefined
    const text = begun + key
    typed.current = { text, time: timeStamp }
    return text
  }
}

/**
 * The place of the typed name: the whole name wherever it stands, else its beginning from the current one on. The same
 * letter again leads to the next with it.
 */
export function findTyped<Item>(
  text: string,
  items: readonly Item[],
  nameOf: (item: Item) => string,
  current: number,
): number | undefined {
  const whole = text.length > 1 ? items.findIndex((item) => letters.compare(nameOf(item), text) === 0) : -1
  if (whole >= 0) return whole
  const isOneLetter = [...text].every((letter) => letter === text[0])
  const begin = isOneLetter ? text[0]! : text
  for (let step = isOneLetter || current < 0 ? 1 : 0; step <= items.length; step++) {
    const at = (current + step) % items.length
    if (letters.compare(nameOf(items[at]!).slice(0, begin.length), begin) === 0) return at
  }
  return undefined
}
