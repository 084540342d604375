/** Runs `end` when the signal is aborted; at once when that has happened while something was made ready. */
export function onAbort(signal: AbortSignal, end: () => void): void {
  if (signal.aborted) end()
  else signal.addEventListener('abort', end, { once: true })
}

/**
 * Aborted with the signal, or once the time is over. Node 20 forgets the signal of `AbortSignal.timeout` when only
 * `AbortSignal.any` knows it.
 */
export function withinTime(signal: AbortSignal, ms: number): AbortSignal {
  const late = new AbortController()
  setTimeout(() => late.abort(new Error(`Timed out after ${ms} ms (ETIMEDOUT).`)), ms).unref()
  return AbortSignal.any([signal, late.signal])
}

/** What the work gives, unless the signal is aborted first; then its reason. */
export function unlessAborted<Value>(signal: AbortSignal, work: Promise<Value>): Promise<Value> {
  return new Promise((resolve, reject) => {
    const stop = () => reject(signal.reason)
    onAbort(signal, stop)
    work.then(resolve, reject).finally(() => signal.removeEventListener('abort', stop))
  })
}
