import { newId } from '../../base/id'
import { inSteps, type Steps } from '../../base/steps'

/** What has changed in a collection since its reader was told of it. A whole project is too much to send each time. */
export interface Delta extends Pieces {
  /** Names the state that it builds on; empty for one that begins anew. */
  after: string
  /** Names the state that it leads to. */
  state: string
  gone: string[]
}

/** While a page takes in one message it hears no other: a large project comes in many. */
export interface Pieces {
  /** Lists of [key, value] as JSON, each short enough to be read between two frames. */
  pieces: string[]
  /** The name under which the next ones wait. */
  next?: string
}

const pieceLength = 500_000
const askedAtOnce = 64
const piecesAtOnce = 8

export interface DeltaEntry<Value> {
  /** The same as long as the value is. */
  version: string
  value(): Value | Promise<Value>
}

/** Remembers what its reader knows. */
export class DeltaWriter<Value> {
  #told = new Map<string, string>()
  #state = ''
  readonly #waiting = new Map<string, string[]>()

  /** The pieces that wait under a name, each once. */
  take(name: string): Pieces | undefined {
    const pieces = this.#waiting.get(name)
    this.#waiting.delete(name)
    return pieces && this.#first(pieces)
  }

  #first(pieces: string[]): Pieces {
    if (pieces.length <= piecesAtOnce) return { pieces }
    const next = newId()
    this.#waiting.set(next, pieces.slice(piecesAtOnce))
    return { pieces: pieces.slice(0, piecesAtOnce), next }
  }

  /** @param known the state that the reader has: the last answer may not have reached it */
  async write(entries: ReadonlyMap<string, DeltaEntry<Value>>, known: string): Promise<Delta> {
    const after = known === this.#state ? known : ''
    if (!after) this.#told.clear()
    // Who is interrupted has told nothing, and begins anew.
    this.#state = ''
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
    this.#state = newId()
    return { after, state: this.#state, gone, ...this.#first(pieces) }
  }
}

/** The other end: the collection as it is now. Answers the same object as long as nothing has changed. */
export class DeltaReader<Value> {
  #values: ReadonlyMap<string, Value> = new Map()
  #state = ''
  /** They build on each other. */
  #last: Promise<unknown> = Promise.resolve()

  /** @param take gets the pieces that wait under a name */
  constructor(private readonly take: (name: string) => Promise<Pieces>) {}

  get state(): string {
    return this.#state
  }

  read(delta: Delta): Promise<ReadonlyMap<string, Value>> {
    const reading = this.#last.then(async () => inSteps(this.#apply(delta, await this.#allOf(delta))))
    this.#last = reading.catch(() => {})
    return reading
  }

  async #allOf({ pieces, next }: Pieces): Promise<string[]> {
    const all = [...pieces]
    for (let name = next; name; ) {
      const more = await this.take(name)
      all.push(...more.pieces)
      name = more.next
    }
    return all
  }

  *#apply({ after, state, gone }: Delta, pieces: string[]): Steps<ReadonlyMap<string, Value>> {
    if (after && after !== this.#state) throw new Error('Part of the project did not arrive. Try again.')
    const isSame = after && gone.length === 0 && pieces.length === 0
    if (!isSame) {
      // Whoever asks for more while this is read gets everything anew.
      this.#state = ''
      const values = new Map(after ? this.#values : [])
      for (const key of gone) values.delete(key)
      for (const piece of pieces) {
        for (const [key, value] of JSON.parse(piece) as [string, Value][]) values.set(key, value)
        yield
      }
      this.#values = values
    }
    this.#state = state
    return this.#values
  }
}
