/*
 * Holds the synchronous answers to a script's questions, by name, each taking one text and
 * returning one. Bytes travel as text, two to a character after a leading flag, and an operation's
 * name or a decoder's id stands before them. Nothing is caught here, so a bad address or an
 * unknown label throws to the caller. Decoders are the only state kept between calls.
 */
import { randomFillSync } from 'node:crypto'
import { deflateRawSync, deflateSync, gunzipSync, gzipSync, inflateRawSync, inflateSync } from 'node:zlib'
import { type DecoderOptions, type UrlPart, type UrlText, urlParts } from './door'

// What the language itself can't do in there, or takes long for.

/** As in bytes.ts, in a fraction of the time. */
function bytesOf(text: string): Buffer {
  const bytes = Buffer.from(text.slice(1), 'utf16le')
  return text[0] === '1' ? bytes.subarray(0, -1) : bytes
}
function textOf(bytes: Uint8Array): string {
  // Three bytes are filled up to four, which gives '1' and two characters.
  const odd = bytes.length % 2
  return odd + Buffer.concat([bytes, new Uint8Array(odd)]).toString('utf16le')
}

/**
 * The index is the id that 'decoder' hands out, so entries must keep their places. 'decodePart'
 * leaves an unfinished character in its decoder for the next call.
 */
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
  ['toBytes', (text) => withName(text, (encoding, given) => textOf(Buffer.from(given, known(encoding))))],
  ['toText', (text) => withName(text, (encoding, given) => bytesOf(given).toString(known(encoding)))],
  ['toBase64', (text) => btoa(text)],
  ['fromBase64', (text) => atob(text)],
  [
    'decoder',
    (text) => {
      const [label, options] = JSON.parse(text) as [string, DecoderOptions]
      const decoder = new TextDecoder(label, options)
      return JSON.stringify([decoders.push(decoder) - 1, decoder.encoding])
    },
  ],
  ['decode', (text) => withName(text, (id, given) => decoders[Number(id)]!.decode(bytesOf(given)))],
  [
    'decodePart',
    (text) => withName(text, (id, given) => decoders[Number(id)]!.decode(bytesOf(given), { stream: true })),
  ],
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
      // An unknown part changes nothing, and the address comes back as it was.
      if (urlParts.includes(part)) url[part] = value
      return partsOf(url)
    },
  ],
  ['readQuery', (text) => JSON.stringify([...new URLSearchParams(text)])],
  ['writeQuery', (text) => new URLSearchParams(JSON.parse(text) as [string, string][]).toString()],
  ['pack', (text) => withName(text, (format, given) => textOf(packers[format]!(bytesOf(given))))],
  ['unpack', (text) => withName(text, (format, given) => textOf(unpackers[format]!(bytesOf(given))))],
])

/** What is to be done with the bytes or the text is named before them. */
function withName(text: string, answer: (name: string, given: string) => string): string {
  // Only the first space divides, so 'utf8 a b' gives 'utf8' and 'a b'.
  const end = text.indexOf(' ')
  return answer(text.slice(0, end), text.slice(end + 1))
}

function known(encoding: string): BufferEncoding {
  if (!Buffer.isEncoding(encoding)) throw new TypeError(`Unknown encoding: ${encoding}`)
  return encoding
}

function partsOf(url: URL): string {
  const parts = Object.fromEntries(urlParts.map((part) => [part, url[part]]))
  // `origin` can only be read, so it is added apart from the parts that 'changeUrl' may set.
  return JSON.stringify({ ...parts, origin: url.origin } satisfies Partial<UrlText>)
}
