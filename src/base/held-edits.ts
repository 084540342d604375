/** One small change of the text that its owner was last given. */
export interface HeldChange {
  text: string
  offset: number
  length: number
  content: string
}

/** A document's text whose latest changes its editor still holds. */
export interface HeldText {
  documentId?: string
  change(): HeldChange
}

const waiting = new Map<() => void, HeldText | undefined>()
const listeners = new Set<() => void>()

/** Announces an edit that its owner doesn't know yet, and again when it grows; call the answer once it does. */
export function holdEdit(deliver: () => void, text?: HeldText): () => void {
  waiting.set(deliver, text)
  for (const listener of listeners) listener()
  return () => waiting.delete(deliver)
}

/** How many edits are on their way to their owners. */
let deliveries = 0
/** A cell holds what is typed in it, the schema that it belongs to what the cell hands out. */
const mostHolders = 3

/**
 * Makes every field hand out its text now. Call it before you save, send or replace what a field shows. Whoever gets a
 * text may hold it in turn, and is asked next; but not in the middle of a delivery, whose owner has yet to take it in.
 */
export function flushEdits() {
  const rounds = deliveries > 0 ? 1 : mostHolders
  for (let round = 0; round < rounds && waiting.size > 0; round++) {
    for (const deliver of [...waiting.keys()]) deliver()
  }
}

const whatMayBeTakenBack = new Set<() => void>()

/** Tells a field that is being typed in that its text was saved; the answer ends that. */
export function onSaved(keep: () => void): () => void {
  whatMayBeTakenBack.add(keep)
  return () => void whatMayBeTakenBack.delete(keep)
}

/** As `flushEdits`, for a text that the user saves: afterwards Escape no longer takes back what was typed before. */
export function saveEdits() {
  flushEdits()
  for (const keep of [...whatMayBeTakenBack]) keep()
}

/** For whoever keeps the user's work safe: a crash does not wait until the typing pauses. */
export const onHeldEdit = (listener: () => void) => void listeners.add(listener)

export function heldChangeOf(documentId: string): HeldChange | undefined {
  for (const text of waiting.values()) if (text?.documentId === documentId) return text.change()
  return undefined
}

/** A crash takes no more than half a second of typing, with the time that storing takes. */
const shortly = { pause: 150, longest: 250 }

/**
 * What is typed into a field that does not hand out each letter. Its owner gets it when the typing pauses, and before
 * anybody saves, sends, leaves or quits.
 */
export class HeldEdit {
  readonly #deliver: () => void
  readonly #text: HeldText | undefined
  #release: (() => void) | undefined
  #since = 0
  #timer: ReturnType<typeof setTimeout> | undefined

  constructor(deliver: () => void, text?: HeldText) {
    this.#deliver = () => {
      if (!this.take()) return
      deliveries++
      try {
        deliver()
      } finally {
        deliveries--
      }
    }
    this.#text = text
  }

  /** Call it with each letter. */
  hold({ pause, longest } = shortly) {
    if (!this.#release) this.#since = performance.now()
    this.#release = holdEdit(this.#deliver, this.#text)
    clearTimeout(this.#timer)
    this.#timer = setTimeout(this.#deliver, Math.min(pause, this.#since + longest - performance.now()))
  }

  /** The letters of an input method are no text yet: somebody may ask for them, but no pause hands them out. */
  rest() {
    clearTimeout(this.#timer)
  }

  /** Delivers what is held, if anything is. */
  flush() {
    this.#deliver()
  }

  /** It is held no more. False when it was not. */
  take(): boolean {
    clearTimeout(this.#timer)
    const isHeld = this.#release !== undefined
    this.#release?.()
    this.#release = undefined
    return isHeld
  }
}
