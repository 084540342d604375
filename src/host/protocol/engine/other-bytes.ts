import { isUtf8 } from 'node:buffer'
import { isJsonType } from '../../../base/media-type'
import { charsetIn } from '../../../request/model/answer-text'

/** What is wrong with JSON that is written in another character set than it says: programs read other words. */
export function otherBytes(bytes: Uint8Array, contentType = ''): string | undefined {
  if (!isJsonType(contentType)) return undefined
  const charset = (charsetIn(contentType) ?? 'utf-8').toLowerCase()
  // Bytes that make whole characters of UTF-8 do so in no other set by chance.
  const isOwn = /^utf-?8$/.test(charset)
    ? isUtf8(bytes)
    : bytes.every((byte) => byte < 128) || !isUtf8(bytes) || /^utf-?(?:16|32)/.test(charset)
  return isOwn ? undefined : `The body is not written in ${charset}.`
}
