import { inSteps, type Steps } from '../../base/steps'

/** What has changed in a collection since its reader was told of it. A whole project is too much to send each time. */
export interface Delta {
  /** With 0 the reader begins anew. */
  number: number
  gone: string[]
  /** Lists of [key, value] as JSON, each short enough to be read between two frames. */
  pieces: string[]
}

const pieceLength = 500_000
const askedAtOnce = 64

export interface DeltaEntry<Value> {
  /** The same as long as the value is. */
  version: string
  value(): Value | Promise<Value>
}

/** Remembers what its reader knows. */
export class DeltaWriter<Value> {
  #told = new Map<string, string>()
  #number = 0

  /** The reader knows nothing any more. */
  restart(): void {
    this.#told.clear()
    this.#number = 0
  }

  async write(entries: ReadonlyMap<string, DeltaEntry<Value>>): Promise<Delta> {
    const gone = [...this.#told.keys()].filter((key) => !entries.has(key))
    for (const key of gone) this.#told.delete(key)
    const pieces: string[] = []
    let piece: string[] = []
    let length = 0
    const close = () => {
      if (piece.length > 0) pieces.push(`[${piece.join(',')}]`)
      piece = []
      length = 0
    }
    const news = [...entries].filter(([key, { version }]) => this.#told.get(key) !== version)
    for (let at = 0; at < news.length; at += askedAtOnce) {
      const some = news.slice(at, at + askedAtOnce)
      const values = await Promise.all(some.map(([, { value }]) => value()))
      for (const [index, [key, { version }]] of some.entries()) {
        const text = JSON.stringify([key, values[index]])
        this.#told.set(key, version)
        piece.push(text)
        length += text.length
        if (length > pieceLength) close()
      }
    }
    close()
    return { number: this.#number++, gone, pieces }
  }
}

/** The other end: the collection as it is now. Answers the same object as long as nothing has changed. */
export class DeltaReader<Value> {
  #values: ReadonlyMap<string, Value> = new Map()
  #next = 0
  /** They build on each other. */
  #last: Promise<unknown> = Promise.resolve()

  read(delta: Delta): Promise<ReadonlyMap<string, Value>> {
    const reading = this.#last.then(() => inSteps(this.#apply(delta)))
    this.#last = reading.catch(() => {})
    return reading
  }

  *#apply({ number, gone, pieces }: Delta): Steps<ReadonlyMap<string, Value>> {
    if (number !== 0 && number !== this.#next) {
      throw new Error('Part of the project did not arrive. Open it again.')
    }
    this.#next = number + 1
    if (number !== 0 && gone.length === 0 && pieces.length === 0) return this.#values
    const values = new Map(number === 0 ? [] : this.#values)
    for (const key of gone) values.delete(key)
    for (const piece of pieces) {
      for (const [key, value] of JSON.parse(piece) as [string, Value][]) values.set(key, value)
      yield
    }
    this.#values = values
    return values
  }
}
