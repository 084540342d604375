/** The one-shot requests under way, by the session that the page gave each. */
const running = new Map<string, AbortController>()

/** Answers the signal that ends the request, and what to call once it is over. */
export function trackRequest(sessionId: string): { stopped: AbortSignal; done(): void } {
  const stop = new AbortController()
  running.set(sessionId, stop)
  return { stopped: stop.signal, done: () => running.delete(sessionId) }
}

/** One that nobody knows has ended already. */
export const abortRequest = (sessionId: string): void => running.get(sessionId)?.abort()
