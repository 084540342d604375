/*
 * Keeps a fixed run of bytes that scripts can read in several forms. The constructor turns each
 * part into bytes and copies them all into one private array. The methods that give bytes hand out
 * copies of it, so neither the parts nor what was read can change a blob later.
 */
import { ReadableStream } from 'web-streams-polyfill'
import { isBytes, viewOf } from '../bytes'
import { TextDecoder, TextEncoder } from './text'

export class Blob {
  readonly type: string
  readonly #bytes: Uint8Array<ArrayBuffer>

  constructor(parts: Iterable<unknown> = [], { type = '' }: { type?: string } = {}) {
    const pieces = [...parts].map((part) => {
      // Whatever is neither a blob nor bytes becomes text first: the number 12 gives the two bytes
      // of "12".
      if (part instanceof Blob) return part.#bytes
      return isBytes(part) ? viewOf(part) : new TextEncoder().encode(part)
    })
    // Pieces of 3 and 2 bytes make an array of 5, with the second piece set at 3.
    this.#bytes = new Uint8Array(pieces.reduce((size, piece) => size + piece.length, 0))
    let at = 0
    for (const piece of pieces) {
      this.#bytes.set(piece, at)
      at += piece.length
    }
    this.type = String(type).toLowerCase()
  }

  get size(): number {
    return this.#bytes.length
  }
  slice(start?: number, end?: number, type?: string): Blob {
    // A slice without a type gets the empty one, not that of its source.
    return new Blob([this.#bytes.slice(start, end)], { type })
  }
  async arrayBuffer(): Promise<ArrayBuffer> {
    return this.#bytes.slice().buffer
  }
  async bytes(): Promise<Uint8Array> {
    return this.#bytes.slice()
  }
  async text(): Promise<string> {
    return new TextDecoder().decode(this.#bytes)
  }
  stream(): ReadableStream<Uint8Array> {
    return new ReadableStream({
      start: (controller) => {
        if (this.size) controller.enqueue(this.#bytes.slice())
        controller.close()
      },
    })
  }
}

export class File extends Blob {
  readonly name: string
  readonly lastModified: number

  constructor(
    parts: Iterable<unknown>,
    name: string,
    options: { type?: string; lastModified?: number } = {},
  ) {
    super(parts, options)
    this.name = String(name)
    this.lastModified = options.lastModified ?? Date.now()
  }
}
