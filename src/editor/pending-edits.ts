import type { TextEdit } from './engine/text-range'

/** One small change of the text that an editor has last handed out. */
export interface HeldChange extends TextEdit {
  text: string
}

/** A document's text whose latest changes its editor still holds. */
export interface HeldText {
  documentId?: string
  change(): HeldChange
}

// An editor hands out a large text only once the typing pauses: 13 MB per keystroke would freeze the page.
const waiting = new Map<() => void, HeldText | undefined>()
const listeners = new Set<() => void>()

/** Announces an edit that its owner doesn't know yet, and again when it grows; call the answer once it does. */
export function holdEdit(deliver: () => void, text?: HeldText): () => void {
  waiting.set(deliver, text)
  for (const listener of listeners) listener()
  return () => waiting.delete(deliver)
}

/** Makes every editor hand out its text now. Call it before you save, send or replace what an editor shows. */
export function flushEdits() {
  for (const deliver of [...waiting.keys()]) deliver()
}

/** For whoever keeps the user's work safe: a crash does not wait until the typing pauses. */
export const onHeldEdit = (listener: () => void) => void listeners.add(listener)

export function heldChangeOf(documentId: string): HeldChange | undefined {
  for (const text of waiting.values()) if (text?.documentId === documentId) return text.change()
  return undefined
}
