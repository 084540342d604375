import { type KeyboardEvent, useRef } from 'react'
import { undoDirection } from '../../documents/active-document/use-undo-keys'

interface Refusable {
  text: string
  /** What the field has instead of a text that is refused. */
  sound: () => string
  isRefused: () => boolean
  write: (text: string) => void
}

/**
 * What a field refuses stands in no document, and so in no history: the keys that undo are about it first. Answers
 * whether they were.
 */
export function useRefusedUndo({ text, sound, isRefused, write }: Refusable) {
  const taken = useRef<{ text: string; sound: string }>(undefined)
  return (event: KeyboardEvent): boolean => {
    const direction = undoDirection(event)
    const last = taken.current
    if (direction === 'undo' && isRefused()) {
      taken.current = { text, sound: sound() }
      write(sound())
    } else if (direction === 'redo' && last?.sound === text && text === sound()) {
      taken.current = undefined
      write(last.text)
    } else return false
    event.preventDefault()
    event.stopPropagation()
    return true
  }
}
