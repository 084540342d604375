import { mediaTypeOf } from '../../base/media-type'
import { isRecord, type JsonObject, recordOf } from '../../base/record'
import type { Operation } from '../../openapi/document'
import { PROTOCOLS, type Protocol } from '../../openapi/operation-protocol'
import type { ReferenceOperation } from './operations'

const configured = ['websocket', 'grpc', 'graphql', 'mcp', 'a2a'] as const

/**
 * The protocol under which a reader meets the operation. The debugger asks `operationProtocol` instead, which takes
 * A2A before MCP and the mere mention of an event stream for one.
 */
export function viewerProtocolOf(operation: Operation): Protocol {
  return (
    PROTOCOLS.find((protocol) => protocol === operation['x-protocol']) ??
    configured.find((protocol) => operation[`x-${protocol}`]) ??
    (answersWithEvents(operation) ? 'sse' : 'http')
  )
}

/** Whether a program can call it that only speaks HTTP. */
export const isCalledOverHttp = (operation: Operation): boolean =>
  ['http', 'sse', 'a2a'].includes(viewerProtocolOf(operation))

const contentsOf = (operation: Operation): JsonObject[] =>
  isRecord(operation.responses)
    ? Object.values(operation.responses).flatMap((response) =>
        isRecord(response) && isRecord(response.content) ? [response.content] : [],
      )
    : []

/** The name of the entry that describes events; its letters and parameters are its writer's. */
export const eventTypeIn = (content: unknown): string | undefined =>
  Object.keys(recordOf(content)).find((type) => mediaTypeOf(type) === 'text/event-stream')

const answersWithEvents = (operation: Operation): boolean => contentsOf(operation).some(eventTypeIn)

/** What each event of the stream holds. */
export function eventSchema(operation: Operation): unknown {
  return contentsOf(operation)
    .map((content) => content[eventTypeIn(content) ?? ''])
    .map((media) => (isRecord(media) ? (media.itemSchema ?? media.schema) : undefined))
    .find((schema) => schema !== undefined)
}

/** The settings of the operation's protocol ("x-grpc" and so on); every member is optional. */
export function protocolSettings(operation: Operation, protocol: Protocol): JsonObject {
  const settings = operation[`x-${protocol}`]
  return isRecord(settings) ? settings : {}
}

const addressMember: Partial<Record<Protocol, string>> = {
  grpc: 'address',
  websocket: 'url',
  graphql: 'endpoint',
  mcp: 'endpoint',
  a2a: 'endpoint',
}

/** Where the operation is called: its own address, else the server's with the path. */
export function displayEndpoint({ raw, path, isIncoming }: ReferenceOperation, serverUrl: string): string {
  if (isIncoming) return path
  const protocol = viewerProtocolOf(raw)
  const address = protocolSettings(raw, protocol)[addressMember[protocol] ?? '']
  if (typeof address === 'string' && address !== '') return address
  const server = protocol === 'websocket' ? serverUrl.replace(/^http/, 'ws') : serverUrl
  return server.replace(/\/$/, '') + path
}
