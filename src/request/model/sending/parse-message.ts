import { holdLargeIntegers, quoteLargeIntegers } from '../../../base/large-integers'
import type { Protocol } from '../../../openapi/operation-protocol'
import { parseJsonOrRequestError } from '../parse-json'
import type { Translate } from '../translate'

/** The value that a message's text holds; none at all is an empty object. */
export function parseMessage(text: string, protocol: Protocol, t: Translate): unknown {
  if (!text.trim()) return {}
  const message = parseJsonOrRequestError(text, t)
  if (protocol !== 'grpc' && protocol !== 'mcp') return message
  // The JSON of protocol buffers takes 64-bit numbers as texts; for MCP they leave as they were typed.
  const exact = protocol === 'grpc' ? quoteLargeIntegers(text) : holdLargeIntegers(text)
  return exact === text ? message : JSON.parse(exact)
}
