import { isUtf8 } from 'node:buffer'
import type { ProtocolResponse } from '../../../bridge/services/protocol'
import { decodeText, isReadAsUtf8, mediaTypeOfBody, tellsBytes } from '../../../request/model/answer-text'
import { isWrittenMedia } from '../../../request/model/response-media'
import { longText } from '../../file-text'
import { headerOf, headerRecord } from './draft'
import { otherBytes } from './other-bytes'
import type { Received } from './send'

/** `body` is empty while the text is unread: long ones pass through as the UTF-8 that came. */
export type UnreadResponse = ProtocolResponse & { unread?: Buffer }

/** An answer as the rest of the program knows it. */
export function responseOf(
  { status, statusText, header, body, damage, url, redirectedFrom }: Received,
  durationMs: number,
  mayBeUnread = false,
): UnreadResponse {
  const contentType = headerOf(header, 'content-type')?.value
  const mediaType = mediaTypeOfBody(body, contentType)
  const isText = !mediaType || isWrittenMedia(mediaType)
  const isUnread = mayBeUnread && !mediaType && body.length >= longText && isPlain(body, contentType)
  const text = isText && !isUnread ? decodeText(body, contentType) : ''
  const unreadable = damage ?? otherBytes(body, contentType)
  return {
    status,
    statusText,
    headers: headerRecord(header),
    body: text,
    ...(mediaType && { media: `data:${mediaType};base64,${body.toString('base64')}` }),
    ...(isUnread && { unread: body }),
    ...(!mediaType && !isUnread && !tellsBytes(text, body) && { bytes: body.toString('base64') }),
    ...(unreadable && { unreadable }),
    size: body.length,
    url,
    ...(redirectedFrom && { redirectedFrom }),
    durationMs,
  }
}

/** Whether text and bytes are the same in every way of reading them. */
const isPlain = (body: Buffer, contentType?: string): boolean =>
  isReadAsUtf8(body, contentType) && isUtf8(body) && !body.includes('\ufffd')
