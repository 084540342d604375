import { isFilled, isRecord, type JsonObject } from '../../base/record'
import { ownMember } from '../document'

const marks = ['grpc', 'graphql', 'a2a', 'mcp'] as const

/**
 * The protocol that an operation or its path declares, whatever its name: the assistant is told what the author wrote.
 * How we speak to the operation is up to `operationProtocol`.
 */
export function detectOperationProtocol(operation: JsonObject, pathItem: JsonObject = {}): string {
  const named = [operation['x-protocol'], pathItem['x-protocol']].find(isFilled)
  if (named) return named.trim().toLowerCase()
  const marked = marks.find((protocol) => operation[`x-${protocol}`] || pathItem[`x-${protocol}`])
  if (marked) return marked
  if (operation['x-ws'] || operation['x-websocket'] || pathItem['x-ws']) return 'websocket'
  return operation['x-response-stream'] || streams(operation.responses) ? 'sse' : 'http'
}

function streams(responses: unknown): boolean {
  if (!isRecord(responses)) return false
  for (const status in responses) {
    if (ownMember(ownMember(responses[status], 'content'), 'text/event-stream')) return true
  }
  return false
}
