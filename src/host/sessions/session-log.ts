import type { SessionEvent } from '../../bridge/services/session'

const defaultLength = 500
/** More in so short a time are a flood. */
const mostAtOnce = 1000
const breathMs = 100

/**
 * What happens in one session: told at once, and remembered for whoever asks later. Of a flood the window is only told
 * what it would keep: the newest.
 */
export class SessionLog {
  #seq = 0
  #events: SessionEvent[] = []
  /** How many were told since the last breath, and how many wait for the next one. */
  #told = 0
  #untold = 0
  #breath: NodeJS.Timeout | undefined

  constructor(
    readonly sessionId: string,
    private readonly tell: (event: SessionEvent) => void,
    /** Aborted once nobody listens any more. */
    private readonly closed: AbortSignal,
    private readonly maxEvents = defaultLength,
  ) {}

  /** The `state` is for the last event alone: by it the page learns that the session is over. */
  add(
    direction: SessionEvent['direction'],
    kind: string,
    data?: unknown,
    { event, state }: Pick<SessionEvent, 'event' | 'state'> = {},
  ): void {
    if (this.closed.aborted) return
    const { sessionId } = this
    this.#events.push({ sessionId, seq: this.#seq++, at: Date.now(), direction, kind, event, data, state })
    if (this.#events.length > this.maxEvents) this.#events.shift()
    this.#untold++
    if (this.#told < mostAtOnce) this.flush()
  }

  /** Tells what still waits. */
  flush(): void {
    if (this.#untold === 0) return
    for (const event of this.#events.slice(-this.#untold)) this.tell(event)
    this.#told += this.#untold
    this.#untold = 0
    this.#breath ??= setTimeout(() => {
      this.#breath = undefined
      this.#told = 0
      this.flush()
    }, breathMs)
  }

  get next(): number {
    return this.#seq
  }

  /** The newest events, oldest first. */
  events(from = 0): SessionEvent[] {
    return this.#events.filter(({ seq }) => seq >= from)
  }
}
