import { useRef } from 'react'

/** Letters that follow each other faster belong to one word. */
const pause = 600

/** Finds a row by the first letters of its name, as native lists do; the same letter again leads to the next one. */
export function useTypeAhead() {
  const typed = useRef({ text: '', time: 0 })

  return (letter: string, names: readonly string[], from: number): number | undefined => {
    const now = Date.now()
    const text = (now - typed.current.time < pause ? typed.current.text : '') + letter.toLowerCase()
    typed.current = { text, time: now }
    const isOneLetter = text === text[0]!.repeat(text.length)
    const start = isOneLetter ? text[0]! : text
    const first = isOneLetter ? from + 1 : from
    return [...names.keys()]
      .map((step) => (first + step) % names.length)
      .find((at) => names[at]!.toLowerCase().startsWith(start))
  }
}
