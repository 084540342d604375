import type { SessionEvent } from '../../../bridge/services/session'
import { SseParser } from '../../../request/model/sse-parser'

/** Turns the body of an event stream into events, each handed on at once. */
export class EventStream {
  /** The newest. */
  readonly events: SessionEvent[] = []
  readonly #decoder = new TextDecoder()
  readonly #parser: SseParser
  #count = 0

  constructor(sessionId: string, maxEvents: number, onEvent: (event: SessionEvent) => void) {
    this.#parser = new SseParser(({ event, data }) => {
      const record: SessionEvent = {
        sessionId,
        seq: this.#count++,
        at: Date.now(),
        direction: 'in',
        kind: 'message',
        event,
        data,
      }
      this.events.push(record)
      if (this.events.length > maxEvents) this.events.shift()
      onEvent(record)
    })
  }

  onData(chunk: Uint8Array): void {
    this.#parser.push(this.#decoder.decode(chunk, { stream: true }))
  }
}
