/** Why the page may not come back: it is out of sight, it is closed or loaded anew, or the application quits. */
export type Farewell = 'hidden' | 'left' | 'quit'

export type LastWrite = (farewell: Farewell) => unknown

const writes = new Set<LastWrite>()

/**
 * Calls `write` whenever the page may be seen for the last time. Only when the application quits does somebody wait for
 * its answer: a rejection then keeps the window open, and the user reads why. Answers how to stop.
 */
export function onFarewell(write: LastWrite): () => void {
  writes.add(write)
  return () => void writes.delete(write)
}

/** Writes everything that waits to be written; rejects with the first failure. */
export async function writeEverything(farewell: Farewell = 'quit'): Promise<void> {
  await Promise.all([...writes].map(async (write) => write(farewell)))
}

const writeUnasked = (farewell: Farewell) =>
  void writeEverything(farewell).catch((error) =>
    console.error('[storage] not everything was written:', error),
  )

if (typeof window !== 'undefined') {
  window.chatSessionsApi?.onBeforeQuit?.(() => writeEverything())
  window.addEventListener('pagehide', () => writeUnasked('left'))
  document.addEventListener('visibilitychange', () => {
    if (document.visibilityState === 'hidden') writeUnasked('hidden')
  })
}
