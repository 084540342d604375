import { isWrittenMedia, viewedMediaType } from '../../../request/model/response-media'

/** For the character set that the headers name, or the usual one where nobody knows it. */
function decoderFor(contentType = '') {
  const charset = /charset\s*=\s*"?([^\s;"]+)/i.exec(contentType)?.[1] ?? 'utf-8'
  try {
    return new TextDecoder(charset)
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
