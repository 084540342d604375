/*
 * Derives from an operation how it runs and how its answers are shown. The protocol comes first,
 * then the gRPC call kind and the transport; these together give the stream kind, and that alone
 * picks the display mode. An MCP operation with the transport "STDIO", for example, becomes
 * "stdio", then "mcp-stdio", then "duplex-session".
 */
import { isRecord, textOf } from '../../../base/record'
import type { Operation } from '../../../openapi/document'
import { operationProtocol, type Protocol } from '../../../openapi/operation-protocol'
import { isA2AStreamingMethod } from '../../../request/model/a2a'
import { type GrpcCallKind, grpcCallKind, protocolConfigOf } from '../../../request/model/grpc-call-kind'

/** How the requests of an operation run, and how their answers are best shown. */
export interface ProtocolShape {
  protocol: Protocol
  /** "http", "websocket", "grpc", or the transport of an MCP server. */
  transport: string
  displayMode: 'response' | 'event-list' | 'duplex-session'
  streamKind: StreamKind
  /** A run connects, and messages follow one by one. */
  session: boolean
  /** The server can be asked what it offers. */
  discovery: boolean
  /**
   * Set for every protocol, but it decides the stream kind only for gRPC.
   */
  grpcCallKind: GrpcCallKind
}

export type StreamKind =
  | 'websocket'
  | 'graphql-stream'
  | 'mcp-stdio'
  | 'mcp-http-stream'
  | 'grpc-unary'
  | 'grpc-server-stream'
  | 'grpc-client-stream'
  | 'grpc-bidi'
  | 'sse'
  | 'none'

/**
 * `satisfies` makes the compiler ask for an entry here when GrpcCallKind gains a member.
 */
const grpcStreams = {
  unary: 'grpc-unary',
  server_streaming: 'grpc-server-stream',
  client_streaming: 'grpc-client-stream',
  bidi_streaming: 'grpc-bidi',
} as const satisfies Record<GrpcCallKind, StreamKind>

export function protocolShapeOf(operation: Operation = {}): ProtocolShape {
  const protocol = operationProtocol(operation)
  const callKind = grpcCallKind(protocolConfigOf(operation, 'grpc').kind)
  const transport = transportOf(protocol, operation)
  const streamKind = streamKindOf(protocol, operation, transport, callKind)
  return {
    protocol,
    transport,
    displayMode: displayModes[streamKind] ?? 'event-list',
    streamKind,
    session: protocol === 'websocket' || protocol === 'mcp' || protocol === 'grpc',
    discovery: protocol === 'mcp' || protocol === 'grpc' || protocol === 'graphql',
    grpcCallKind: callKind,
  }
}

/** All other streams are lists of events. */
const displayModes: Partial<Record<StreamKind, ProtocolShape['displayMode']>> = {
  none: 'response',
  'grpc-unary': 'response',
  websocket: 'duplex-session',
  'mcp-stdio': 'duplex-session',
  'mcp-http-stream': 'duplex-session',
  'grpc-client-stream': 'duplex-session',
  'grpc-bidi': 'duplex-session',
}

function transportOf(protocol: Protocol, operation: Operation): string {
  // Lower case matters because streamKindOf compares with "stdio" exactly; an empty transport
  // counts as "http".
  if (protocol === 'mcp') return (textOf(member(operation, 'x-mcp', 'transport')) || 'http').toLowerCase()
  return protocol === 'websocket' || protocol === 'grpc' ? protocol : 'http'
}

function streamKindOf(
  protocol: Protocol,
  operation: Operation,
  transport: string,
  callKind: GrpcCallKind,
): StreamKind {
  // There is no default, so under strict checks a new Protocol without a case here is a compile
  // error.
  switch (protocol) {
    case 'websocket':
    case 'sse':
      return protocol
    case 'graphql':
      return operation['x-response-stream'] ? 'graphql-stream' : 'none'
    case 'mcp':
      // Any transport other than "stdio" is taken for an HTTP stream, unknown names included.
      return transport === 'stdio' ? 'mcp-stdio' : 'mcp-http-stream'
    case 'grpc':
      return grpcStreams[callKind]
    case 'a2a':
      return isA2AStreamingMethod(member(operation, 'x-a2a', 'method')) ? 'sse' : 'none'
    case 'http':
      return 'none'
  }
}

/**
 * An extension in a document can hold anything, so one that is no record reads as undefined
 * instead of throwing.
 */
function member(operation: Operation, key: string, name: string): unknown {
  const config = operation[key]
  return isRecord(config) ? config[name] : undefined
}
