import type { Protocol } from '../../../openapi/operation-protocol'
import { parseJsonOrRequestError } from '../parse-json'
import type { Translate } from '../translate'

const stringOrNumber = /"(?:[^"\\]|\\.)*"|-?\d[\d.eE+-]*/g

const isLargeInteger = (token: string): boolean =>
  /^-?\d+$/.test(token) && !Number.isSafeInteger(Number(token))

/** The value that a message's text holds; none at all is an empty object. */
export function parseMessage(text: string, protocol: Protocol, t: Translate): unknown {
  if (!text.trim()) return {}
  const message = parseJsonOrRequestError(text, t)
  if (protocol !== 'grpc') return message
  // The JSON of protocol buffers takes 64-bit numbers as texts, and so they keep all their digits.
  const exact = text.replace(stringOrNumber, (token) => (isLargeInteger(token) ? `"${token}"` : token))
  return exact === text ? message : JSON.parse(exact)
}
