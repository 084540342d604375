import { isRecord } from '../base/record'

/** In the order in which menus offer them. */
export const PROTOCOLS = ['http', 'sse', 'websocket', 'graphql', 'grpc', 'mcp', 'a2a'] as const
export type Protocol = (typeof PROTOCOLS)[number]

const names: Partial<Record<string, string>> = { websocket: 'WebSocket', grpc: 'gRPC', graphql: 'GraphQL' }

export const protocolName = (protocol: string): string => names[protocol] ?? protocol.toUpperCase()

/** Asked in this order when an operation does not name its protocol. */
const configuredProtocols = ['websocket', 'grpc', 'graphql', 'a2a', 'mcp'] as const

const streams = new WeakMap<object, boolean>()

export function operationProtocol(operation: unknown): Protocol {
  if (!isRecord(operation)) return 'http'
  const named = PROTOCOLS.find((protocol) => protocol === operation['x-protocol'])
  if (named) return named
  const configured = configuredProtocols.find((protocol) => operation[`x-${protocol}`])
  if (configured) return configured
  let streaming = streams.get(operation)
  if (streaming === undefined) {
    streaming = mentions(operation.responses, /text\/event-stream/i)
    streams.set(operation, streaming)
  }
  return streaming ? 'sse' : 'http'
}

/** Whether any key or text inside `value` holds the words. Each object is visited once: YAML aliases may repeat it, or close a circle. */
function mentions(value: unknown, words: RegExp): boolean {
  const seen = new Set<unknown>()
  const left = [value]
  while (left.length > 0) {
    const next = left.pop()
    if (typeof next === 'string' && words.test(next)) return true
    if (typeof next !== 'object' || next === null || seen.has(next)) continue
    seen.add(next)
    for (const [key, member] of Object.entries(next)) {
      if (words.test(key)) return true
      left.push(member)
    }
  }
  return false
}
