import type { ProtocolResponse } from '../../../bridge/services/protocol'
import { isWrittenMedia, viewedMediaType } from '../../../request/model/response-media'
import { decodeText, isBinary, otherBytes } from './decode-text'
import { headerOf, headerRecord } from './draft'
import type { Received } from './send'

/** An answer as the rest of the program knows it. */
export function responseOf(
  { status, statusText, header, body, damage, url, redirectedFrom }: Received,
  durationMs: number,
): ProtocolResponse {
  const contentType = headerOf(header, 'content-type')?.value
  const mediaType =
    body.length > 0
      ? (viewedMediaType(contentType) ??
        (isBinary(body, contentType) ? 'application/octet-stream' : undefined))
      : undefined
  const isText = !mediaType || isWrittenMedia(mediaType)
  const unreadable = damage ?? otherBytes(body, contentType)
  return {
    status,
    statusText,
    headers: headerRecord(header),
    body: isText ? decodeText(body, contentType) : '',
    ...(mediaType && { media: `data:${mediaType};base64,${body.toString('base64')}` }),
    ...(unreadable && { unreadable }),
    size: body.length,
    url,
    ...(redirectedFrom && { redirectedFrom }),
    durationMs,
  }
}
