import { isFilled, isRecord, type JsonObject } from '../../base/record'
import { ownMember } from '../document'

const marks = ['grpc', 'graphql', 'a2a', 'mcp'] as const

/**
 * The protocol that an operation or its path declares, whatever its name: the assistant is told what the author wrote.
 * How we speak to the operation is up to `operationProtocol`.
 */
export function detectOperationProtocol(operation: JsonObject, ...pathItems: readonly JsonObject[]): string {
  const has = (key: string) => [operation, ...pathItems].some((each) => each[key])
  const named = [operation, ...pathItems].map((each) => each['x-protocol']).find(isFilled)
  if (named) return named.trim().toLowerCase()
  const marked = marks.find((protocol) => has(`x-${protocol}`))
  if (marked) return marked
  if (has('x-ws') || operation['x-websocket']) return 'websocket'
  return operation['x-response-stream'] || streams(operation.responses) ? 'sse' : 'http'
}

const streams = (responses: unknown): boolean =>
  isRecord(responses) &&
  Object.values(responses).some((response) => ownMember(ownMember(response, 'content'), 'text/event-stream'))
