import { isWrittenMedia, viewedMediaType } from './response-media'

/** What a text begins with that says so itself, whatever else is said of it. */
const marks: readonly [charset: string, ...bytes: number[]][] = [
  ['utf-8', 0xef, 0xbb, 0xbf],
  ['utf-16le', 0xff, 0xfe],
  ['utf-16be', 0xfe, 0xff],
]

/** So much of a body tells what it is. */
const beginning = 4096

const latin = new TextDecoder('latin1')

/** The character set that a header names. */
export const charsetIn = (contentType: string): string | undefined =>
  /charset\s*=\s*["']?([^\s;"']+)/i.exec(contentType)?.[1]

const toldCharset = (bytes: Uint8Array, contentType = ''): string | undefined =>
  marks.find(([, ...mark]) => mark.every((byte, place) => bytes[place] === byte))?.[0] ??
  charsetIn(contentType)

function charsetWithin(bytes: Uint8Array): string | undefined {
  const head = latin.decode(bytes.subarray(0, beginning))
  return (
    /^\s*<\?xml[^>]*\bencoding\s*=\s*["']([\w.:-]+)/.exec(head)?.[1] ??
    /<meta\b[^>]*\bcharset\s*=\s*["']?([\w.:-]+)/i.exec(head)?.[1]
  )
}

/** Nobody writes these marks: a spreadsheet, an archive or a message of another protocol has them at once. */
const isBinary = (bytes: Uint8Array, contentType?: string): boolean =>
  /[\0-\x08\x0e-\x1a\x1c-\x1f]/.test(latin.decode(bytes.subarray(0, beginning))) &&
  toldCharset(bytes, contentType) === undefined

function beginsAsUtf8(bytes: Uint8Array): boolean {
  try {
    // A piece may end within a character.
    new TextDecoder('utf-8', { fatal: true }).decode(bytes, { stream: true })
    return true
  } catch {
    return false
  }
}

/** For the character set that a text or its headers name. One that names none is as old as the time before UTF-8. */
function decoderFor(bytes: Uint8Array, contentType?: string) {
  const charset =
    toldCharset(bytes, contentType) ??
    charsetWithin(bytes) ??
    (beginsAsUtf8(bytes) ? 'utf-8' : 'windows-1252')
  try {
    return new TextDecoder(charset)
  } catch {
    return new TextDecoder()
  }
}

/** Whether it is read as UTF-8, and without a mark at its start. */
export const isReadAsUtf8 = (bytes: Uint8Array, contentType?: string): boolean =>
  toldCharset(bytes) === undefined && decoderFor(bytes, contentType).encoding === 'utf-8'

export const decodeText = (bytes: Uint8Array, contentType?: string): string =>
  decoderFor(bytes, contentType).decode(bytes)

/** Spreadsheets, editors and shells of Windows still write files in other character sets than UTF-8. */
export const textOfFile = async (file: Blob): Promise<string> =>
  decodeText(new Uint8Array(await file.arrayBuffer()))

/** Whether a body can be saved from its text: not where that came in another character set, or with a mark at its start. */
export const tellsBytes = (text: string, bytes: Uint8Array): boolean =>
  new TextEncoder().encode(text).length === bytes.length && !text.includes('\ufffd')

/** The same for a text that comes in pieces. What is none has none. */
export function textReader(contentType?: string): (bytes: Uint8Array) => string {
  const media = viewedMediaType(contentType)
  let decoder: ReturnType<typeof decoderFor> | undefined
  let isText = !media || isWrittenMedia(media)
  return (bytes) => {
    if (!decoder) isText &&= !isBinary(bytes, contentType)
    decoder ??= decoderFor(bytes, contentType)
    return isText ? decoder.decode(bytes, { stream: true }) : ''
  }
}

/** The type of a body that is more, or other, than a text; nothing for one that is read as it stands. */
export function mediaTypeOfBody(bytes: Uint8Array, contentType?: string): string | undefined {
  if (bytes.length === 0) return undefined
  return (
    viewedMediaType(contentType) ?? (isBinary(bytes, contentType) ? 'application/octet-stream' : undefined)
  )
}
