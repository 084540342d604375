import { SseParser } from '../../../request/model/sse-parser'
import type { SessionLog } from '../../sessions/session-log'

/** The stream was heard for as long as was wanted. */
export class HeardEnough extends Error {}

/** Turns the body of an event stream into events as it comes. */
export class EventStream {
  readonly #decoder = new TextDecoder()
  readonly #parser: SseParser

  /** @param mostEvents that are wanted */
  constructor(
    private readonly log: SessionLog,
    private readonly mostEvents = Number.POSITIVE_INFINITY,
  ) {
    this.#parser = new SseParser(({ event, data }) => log.add('in', 'message', data, { event }))
  }

  onData(chunk: Uint8Array): void {
    this.#parser.push(this.#decoder.decode(chunk, { stream: true }))
    if (this.log.next >= this.mostEvents) throw new HeardEnough()
  }
}
