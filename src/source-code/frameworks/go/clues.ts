import type { Located } from '../../program/values'

/** Where a request would show who sends it. */
export interface Read {
  place: 'header' | 'cookie' | 'query'
  name: string
}

/** What a function, and all that it calls, has to do with who sends a request. */
export interface Clues {
  /** The functions that look for something that shows it. */
  asking: Set<Located<'function'>>
  /** The cookie that leads to the session of a visitor. */
  cookie?: string
  /** What they look for in the request itself. */
  reads: Read[]
  /** They ask for what middleware before them has found out. */
  heedsEarlier?: boolean
  /** Code that we can't read was handed the whole request. */
  isShown?: boolean
  /** They look at the address, too: what was found holds for one alone. */
  isOfAddress?: boolean
  speaksOfRefusal?: boolean
  /** They let in as guests who show nothing. */
  takesGuests?: boolean
}

export const newClues = (): Clues => ({ asking: new Set(), reads: [] })

/** The clues of a called function count for its caller, too; earlier ones take precedence. */
export function addClues(clues: Clues, { asking, reads, ...others }: Clues): void {
  for (const one of asking) clues.asking.add(one)
  for (const one of reads) noteRead(clues, one.place, one.name)
  Object.assign(clues, { ...others, ...clues })
}

export function noteRead({ reads }: Clues, place: Read['place'], name: string): void {
  const isSame = (one: Read) => one.place === place && one.name.toLowerCase() === name.toLowerCase()
  if (!reads.some(isSame)) reads.push({ place, name })
}
