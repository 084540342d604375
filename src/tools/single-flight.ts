/** Runs one pass at a time. Whoever asks meanwhile gets one more pass after it, and failures are no news. */
export function singleFlight(pass: () => Promise<void>): () => Promise<void> {
  let isRunning = false
  let isWanted = false
  return async () => {
    isWanted = true
    if (isRunning) return
    isRunning = true
    while (isWanted) {
      isWanted = false
      await pass().catch(() => {})
    }
    isRunning = false
  }
}
