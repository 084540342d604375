import type { SessionEvent } from '../../bridge/services/session'
import type { Caller } from '../host'

const defaultLength = 500

/** What happens in one session: told to its window at once, and remembered for whoever asks later. */
export class SessionLog {
  #seq = 0
  #events: SessionEvent[] = []

  constructor(
    readonly sessionId: string,
    private readonly window: Pick<Caller, 'send'>,
    /** Aborted once nobody listens any more. */
    private readonly closed: AbortSignal,
    private readonly maxEvents = defaultLength,
  ) {}

  /** `state` is for the last event alone: by it the page learns that the session is over. */
  add(
    direction: SessionEvent['direction'],
    kind: string,
    data?: unknown,
    state?: SessionEvent['state'],
  ): void {
    if (this.closed.aborted) return
    const event = {
      sessionId: this.sessionId,
      seq: this.#seq++,
      at: Date.now(),
      direction,
      kind,
      data,
      state,
    }
    this.#events.push(event)
    if (this.#events.length > this.maxEvents) this.#events.shift()
    this.window.send('session:event', event)
  }

  get next(): number {
    return this.#seq
  }

  /** The newest events, oldest first. */
  events(from = 0): SessionEvent[] {
    return this.#events.filter(({ seq }) => seq >= from)
  }
}
