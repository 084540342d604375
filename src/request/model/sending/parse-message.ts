import { quoteLargeIntegers } from '../../../base/large-integers'
import type { Protocol } from '../../../openapi/operation-protocol'
import { parseJsonOrRequestError } from '../parse-json'
import type { Translate } from '../translate'

/** The value that a message's text holds; none at all is an empty object. */
export function parseMessage(text: string, protocol: Protocol, t: Translate): unknown {
  if (!text.trim()) return {}
  const message = parseJsonOrRequestError(text, t)
  if (protocol !== 'grpc') return message
  // The JSON of protocol buffers takes 64-bit numbers as texts, and so they keep all their digits.
  const exact = quoteLargeIntegers(text)
  return exact === text ? message : JSON.parse(exact)
}
