import { bytesOf, textOf, viewOf } from '../bytes'
import type { DecoderOptions } from '../door'
import { ask } from './ask'
import { DOMException } from './dom-exception'

export const btoa = (text: unknown): string => {
  const binary = String(text)
  if (/[^\0-\xff]/.test(binary)) throw new DOMException('Invalid character', 'InvalidCharacterError')
  return ask('toBase64', binary)
}
export const atob = (text: unknown): string => ask('fromBase64', String(text))

export class TextEncoder {
  readonly encoding = 'utf-8'

  encode(text: unknown = ''): Uint8Array {
    const whole = String(text).replace(/\p{Surrogate}/gu, '\ufffd')
    return bytesOf(unescape(encodeURIComponent(whole)))
  }

  encodeInto(text: string, target: Uint8Array): { read: number; written: number } {
    let read = 0
    let written = 0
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
    this.encoding = encoding
  }

  decode(source: ArrayBuffer | ArrayBufferView = new Uint8Array(), { stream = false } = {}): string {
    return ask(stream ? 'decodePart' : 'decode', `${this.#id} ${textOf(viewOf(source))}`)
  }
}
