import { bytesOf } from '../../../base/base64'
import type { MessageGroup } from '../message-group'
import { parseJsonOrRequestError } from '../parse-json'
import { requestError } from '../request-error'
import type { Translate } from '../translate'

const longestMessage = 1024 * 1024
const canonicalBase64 = /^(?:[A-Za-z\d+/]{4})*(?:[A-Za-z\d+/]{2}==|[A-Za-z\d+/]{3}=)?$/

/** What goes over the wire for a WebSocket message whose variables are filled in. */
export function encodeMessage(
  type: MessageGroup['type'],
  text: string,
  t: Translate,
): string | Uint8Array<ArrayBuffer> {
  if (text.length > longestMessage) throw requestError('invalid_request', t('debug.errors.messageTooLarge'))
  // Only to check it: written anew, a large number would be another one.
  if (type === 'json') parseJsonOrRequestError(text, t)
  if (type !== 'binary') return text
  const base64 = text.trim()
  if (!canonicalBase64.test(base64)) throw requestError('invalid_request', t('debug.errors.validBase64'))
  return bytesOf(base64)
}
