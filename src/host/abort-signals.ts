/** Runs `end` when the signal is aborted; at once when that has happened while something was made ready. */
export function onAbort(signal: AbortSignal, end: () => void): void {
  if (signal.aborted) end()
  else signal.addEventListener('abort', end, { once: true })
}

/** What the work gives, unless the signal is aborted first; then its reason. */
export function unlessAborted<Value>(signal: AbortSignal, work: Promise<Value>): Promise<Value> {
  return new Promise((resolve, reject) => {
    const stop = () => reject(signal.reason)
    onAbort(signal, stop)
    work.then(resolve, reject).finally(() => signal.removeEventListener('abort', stop))
  })
}
