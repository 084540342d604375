/** One event of a text/event-stream body. */
export interface ServerSentEvent {
  /** "message" when the stream names none. */
  event: string
  id: string
  data: string
}

const longestEvent = 1024 * 1024
const lineBreak = /\r\n|\r|\n/g

/** Reads a text/event-stream body as it arrives, in pieces cut anywhere. */
export class SseParser {
  /** The beginning of a line. */
  #rest = ''
  /** The last piece ended in the middle of a line break, or with one: a line feed may still belong to it. */
  #isBroken = false
  #data: string[] = []
  #size = 0
  #event = 'message'
  #id = ''

  constructor(private readonly emit: (event: ServerSentEvent) => void) {}

  push(text: string): void {
    if (text === '') return
    const buffer = this.#rest + (this.#isBroken && text.startsWith('\n') ? text.slice(1) : text)
    let start = 0
    lineBreak.lastIndex = 0
    for (let match = lineBreak.exec(buffer); match; match = lineBreak.exec(buffer)) {
      this.#takeLine(buffer.slice(start, match.index))
      start = lineBreak.lastIndex
    }
    this.#rest = buffer.slice(start)
    this.#isBroken = text.endsWith('\r')
    assertSize(this.#rest.length)
  }

  #takeLine(line: string): void {
    if (line === '') {
      this.#endEvent()
      return
    }
    const colon = line.indexOf(':')
    if (colon === 0) return
    const field = colon < 0 ? line : line.slice(0, colon)
    const value = colon < 0 ? '' : line.slice(colon + 1).replace(/^ /, '')
    if (field === 'data') {
      this.#size += value.length + 1
      assertSize(this.#size)
      this.#data.push(value)
    } else if (field === 'event') {
      this.#event = value || 'message'
    } else if (field === 'id' && !value.includes('\0')) {
      this.#id = value
    }
  }

  #endEvent(): void {
    const event = { event: this.#event, id: this.#id, data: this.#data.join('\n') }
    const hasData = this.#data.length > 0
    this.#data = []
    this.#size = 0
    this.#event = 'message'
    if (hasData) this.emit(event)
  }
}

function assertSize(length: number): void {
  if (length > longestEvent) throw new Error('Stream event exceeds 1 MB.')
}
