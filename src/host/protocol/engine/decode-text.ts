import { isUtf8 } from 'node:buffer'
import { isJsonType } from '../../../base/media-type'
import { isWrittenMedia, viewedMediaType } from '../../../request/model/response-media'

const charsetOf = (contentType: string): string =>
  /charset\s*=\s*"?([^\s;"]+)/i.exec(contentType)?.[1] ?? 'utf-8'

/** For the character set that the headers name, or the usual one where nobody knows it. */
function decoderFor(contentType = '') {
  try {
    return new TextDecoder(charsetOf(contentType))
  } catch {
    return new TextDecoder()
  }
}

export const decodeText = (bytes: Uint8Array, contentType?: string): string =>
  decoderFor(contentType).decode(bytes)

/** The same for a text that comes in pieces. A picture has none. */
export function textReader(contentType?: string): (bytes: Uint8Array) => string {
  const media = viewedMediaType(contentType)
  const decoder = decoderFor(contentType)
  return media && !isWrittenMedia(media) ? () => '' : (bytes) => decoder.decode(bytes, { stream: true })
}

/** What is wrong with JSON that is written in another character set than it says: programs read other words. */
export function otherBytes(bytes: Uint8Array, contentType = ''): string | undefined {
  if (!isJsonType(contentType)) return undefined
  const charset = charsetOf(contentType).toLowerCase()
  // Bytes that make whole characters of UTF-8 do so in no other set by chance.
  const isOwn = /^utf-?8$/.test(charset)
    ? isUtf8(bytes)
    : bytes.every((byte) => byte < 128) || !isUtf8(bytes) || /^utf-?(?:16|32)/.test(charset)
  return isOwn ? undefined : `The body is not written in ${charset}.`
}
