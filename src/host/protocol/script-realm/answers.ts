import { randomFillSync } from 'node:crypto'
import { deflateRawSync, deflateSync, gunzipSync, gzipSync, inflateRawSync, inflateSync } from 'node:zlib'
import { type DecoderOptions, type UrlPart, type UrlText, urlParts } from './door'

// What the language itself can't do in there. Bytes travel as texts of one character each.

const bytesOf = (text: string) => Buffer.from(text, 'latin1')
const textOf = (bytes: Uint8Array) =>
  Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length).toString('latin1')

const decoders: InstanceType<typeof TextDecoder>[] = []

const packers: Record<string, (bytes: Uint8Array) => Uint8Array> = {
  gzip: gzipSync,
  deflate: deflateSync,
  'deflate-raw': deflateRawSync,
}
const unpackers: typeof packers = {
  gzip: gunzipSync,
  deflate: inflateSync,
  'deflate-raw': inflateRawSync,
}

export const answers = new Map<string, (text: string) => string>([
  ['random', (length) => textOf(randomFillSync(new Uint8Array(Number(length))))],
  ['toBase64', (text) => bytesOf(text).toString('base64')],
  ['fromBase64', (text) => atob(text)],
  [
    'decoder',
    (text) => {
      const [label, options] = JSON.parse(text) as [string, DecoderOptions]
      const decoder = new TextDecoder(label, options)
      return JSON.stringify([decoders.push(decoder) - 1, decoder.encoding])
    },
  ],
  ['decode', (text) => decode(text, false)],
  ['decodePart', (text) => decode(text, true)],
  [
    'url',
    (text) => {
      const [address, base] = JSON.parse(text) as [string, string?]
      return partsOf(new URL(address, base))
    },
  ],
  [
    'changeUrl',
    (text) => {
      const [address, part, value] = JSON.parse(text) as [string, UrlPart, string]
      const url = new URL(address)
      if (urlParts.includes(part)) url[part] = value
      return partsOf(url)
    },
  ],
  ['readQuery', (text) => JSON.stringify([...new URLSearchParams(text)])],
  ['writeQuery', (text) => new URLSearchParams(JSON.parse(text) as [string, string][]).toString()],
  ['pack', (text) => transform(packers, text)],
  ['unpack', (text) => transform(unpackers, text)],
])

/** The number of the decoder stands before the bytes. */
function decode(text: string, stream: boolean): string {
  const end = text.indexOf(' ')
  return decoders[Number(text.slice(0, end))]!.decode(bytesOf(text.slice(end + 1)), { stream })
}

function transform(ways: typeof packers, text: string): string {
  const end = text.indexOf(' ')
  return textOf(ways[text.slice(0, end)]!(bytesOf(text.slice(end + 1))))
}

function partsOf(url: URL): string {
  const parts = Object.fromEntries(urlParts.map((part) => [part, url[part]]))
  return JSON.stringify({ ...parts, origin: url.origin } satisfies Partial<UrlText>)
}
