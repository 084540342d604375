import type { ProtocolResponse } from '../../../bridge/services/protocol'
import { decodeText, mediaTypeOfBody, tellsBytes } from '../../../request/model/answer-text'
import { isWrittenMedia } from '../../../request/model/response-media'
import { headerOf, headerRecord } from './draft'
import { otherBytes } from './other-bytes'
import type { Received } from './send'

/** An answer as the rest of the program knows it. */
export function responseOf(
  { status, statusText, header, body, damage, url, redirectedFrom }: Received,
  durationMs: number,
): ProtocolResponse {
  const contentType = headerOf(header, 'content-type')?.value
  const mediaType = mediaTypeOfBody(body, contentType)
  const isText = !mediaType || isWrittenMedia(mediaType)
  const text = isText ? decodeText(body, contentType) : ''
  const unreadable = damage ?? otherBytes(body, contentType)
  return {
    status,
    statusText,
    headers: headerRecord(header),
    body: text,
    ...(mediaType && { media: `data:${mediaType};base64,${body.toString('base64')}` }),
    ...(!mediaType && !tellsBytes(text, body) && { bytes: body.toString('base64') }),
    ...(unreadable && { unreadable }),
    size: body.length,
    url,
    ...(redirectedFrom && { redirectedFrom }),
    durationMs,
  }
}
