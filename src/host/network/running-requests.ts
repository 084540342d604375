/** Requests on their way, under the session ids by which the page ends them. */
const running = new Map<string, AbortController>()

/** Whoever registers a request calls `over` when it has its answer. */
export function requestUnderWay(sessionId: string) {
  const stop = new AbortController()
  running.set(sessionId, stop)
  return {
    signal: stop.signal,
    over: () => {
      // It may have been sent again meanwhile.
      if (running.get(sessionId) === stop) running.delete(sessionId)
    },
  }
}

/** Does nothing for an id that it does not know: the page also closes what has ended. */
export const stopRequest = (sessionId: string): void => running.get(sessionId)?.abort()
