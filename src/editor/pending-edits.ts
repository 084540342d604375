// An editor hands out a large text only once the typing pauses: 13 MB per keystroke would freeze the page.
const waiting = new Set<() => void>()

/** Announces an edit that its owner doesn't know yet; call the answer once it does. */
export function holdEdit(deliver: () => void): () => void {
  waiting.add(deliver)
  return () => waiting.delete(deliver)
}

/** Makes every editor hand out its text now. Call it before you save, send or replace what an editor shows. */
export function flushEdits() {
  for (const deliver of [...waiting]) deliver()
}
