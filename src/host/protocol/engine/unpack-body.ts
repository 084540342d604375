import type { Transform } from 'node:stream'
import { createBrotliDecompress, createGunzip, createInflate, createInflateRaw } from 'node:zlib'

/** What we can take off, as requests say it. */
export const knownEncodings = 'gzip, deflate, br'

const decoders: Record<string, (first: Buffer) => Transform> = {
  gzip: () => createGunzip(),
  'x-gzip': () => createGunzip(),
  br: () => createBrotliDecompress(),
  // Half of the servers leave out the frame that belongs around it.
  deflate: (first) => ((first[0]! & 0x0f) === 8 ? createInflate() : createInflateRaw()),
}

/** Takes off the encodings of a body as it arrives. What can't be unpacked is handed on as it came. */
export class BodyUnpacker {
  readonly #encodings: string[]
  #chain: Transform[] | undefined
  /** What came before anything was unpacked. */
  #packed: Buffer[] = []
  #hasUnpacked = false
  /** Says what is wrong with the body. */
  #problem: string | undefined

  constructor(
    contentEncoding: string,
    private readonly onData: (chunk: Buffer) => void,
  ) {
    const named = contentEncoding.toLowerCase().split(/[\s,]+/)
    this.#encodings = named.filter((name) => name && name !== 'identity').reverse()
    if (!this.#encodings.every((name) => Object.hasOwn(decoders, name))) this.#encodings = []
  }

  write(chunk: Buffer): void {
    if (this.#encodings.length === 0) {
      this.onData(chunk)
      return
    }
    if (this.#problem) return
    if (!this.#hasUnpacked) this.#packed.push(chunk)
    this.#chain ??= this.#open(chunk)
    this.#chain[0]!.write(chunk)
  }

  /** Settles once everything is unpacked. */
  async end(): Promise<string | undefined> {
    const last = this.#chain?.at(-1)
    if (last && !last.destroyed) {
      await new Promise<void>((resolve) => {
        last.once('close', resolve)
        this.#chain![0]!.end()
      })
    }
    return this.#problem
  }

  /** Nobody wants the rest. */
  stop(): void {
    for (const decoder of this.#chain ?? []) decoder.destroy()
  }

  #open(first: Buffer): Transform[] {
    const chain = this.#encodings.map((name) => decoders[name]!(first))
    for (const [index, decoder] of chain.entries()) {
      const next = chain[index + 1]
      decoder.on('error', (error) => this.#fail(error))
      if (next) decoder.pipe(next)
    }
    chain.at(-1)!.on('data', (chunk: Buffer) => {
      this.#hasUnpacked = true
      this.#packed = []
      this.onData(chunk)
    })
    return chain
  }

  #fail(error: Error & { code?: string }): void {
    if (this.#problem) return
    const name = this.#encodings.toReversed().join(', ')
    this.#problem = this.#hasUnpacked
      ? `The answer's ${name} data ${error.code === 'Z_BUF_ERROR' ? 'ends too early' : 'is damaged'}: its rest is missing.`
      : `The server calls the answer "${name}", but it is not.`
    for (const chunk of this.#packed) this.onData(chunk)
    this.stop()
  }
}
