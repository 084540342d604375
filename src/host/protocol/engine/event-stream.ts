import { SseParser } from '../../../request/model/sse-parser'
import type { SessionLog } from '../../sessions/session-log'

/** Turns the body of an event stream into events as it comes. */
export class EventStream {
  readonly #decoder = new TextDecoder()
  readonly #parser: SseParser

  constructor(log: SessionLog) {
    this.#parser = new SseParser(({ event, data }) => log.add('in', 'message', data, { event }))
  }

  onData(chunk: Uint8Array): void {
    this.#parser.push(this.#decoder.decode(chunk, { stream: true }))
  }
}
