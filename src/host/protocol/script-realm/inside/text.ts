/*
 * Converts between text and bytes by asking the door. As that carries only strings, bytes cross it
 * written as text and are turned back on arrival. A `TextDecoder` here holds just an id, which
 * goes along with each question.
 */
import { bytesOf, textOf, viewOf } from '../bytes'
import type { DecoderOptions } from '../door'
import { ask } from './ask'

export const btoa = (text: unknown): string => ask('toBase64', String(text))
export const atob = (text: unknown): string => ask('fromBase64', String(text))

export class TextEncoder {
  readonly encoding = 'utf-8'

  encode(text: unknown = ''): Uint8Array {
    return bytesOf(ask('toBytes', `utf8 ${text}`))
  }

  encodeInto(text: string, target: Uint8Array): { read: number; written: number } {
    let read = 0
    let written = 0
    // Goes by whole characters, so a surrogate pair is never split. `read` counts UTF-16 units and
    // `written` bytes: "a€" into 3 bytes stops after "a" with 1 and 1, since "€" needs 3 more.
    for (const character of text) {
      const bytes = this.encode(character)
      if (written + bytes.length > target.length) break
      target.set(bytes, written)
      written += bytes.length
      read += character.length
    }
    return { read, written }
  }
}

export class TextDecoder {
  readonly encoding: string
  readonly fatal: boolean
  readonly ignoreBOM: boolean
  readonly #id: number

  constructor(label: unknown = 'utf-8', { fatal = false, ignoreBOM = false }: DecoderOptions = {}) {
    this.fatal = Boolean(fatal)
    this.ignoreBOM = Boolean(ignoreBOM)
    const options = { fatal: this.fatal, ignoreBOM: this.ignoreBOM }
    const [id, encoding] = JSON.parse(ask('decoder', JSON.stringify([String(label), options])))
    this.#id = id
    // The name that the answer gives, which may differ from the label asked for.
    this.encoding = encoding
  }

  decode(source: ArrayBuffer | ArrayBufferView = new Uint8Array(), { stream = false } = {}): string {
    return ask(stream ? 'decodePart' : 'decode', `${this.#id} ${textOf(viewOf(source))}`)
  }
}
