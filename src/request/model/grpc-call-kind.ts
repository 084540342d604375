import { type JsonObject, recordOf, textOf } from '../../base/record'
import type { Operation } from '../../openapi/document'
import type { Protocol } from '../../openapi/operation-protocol'

/** Who of the two sends more than one message. */
export type GrpcCallKind = 'unary' | 'server_streaming' | 'client_streaming' | 'bidi_streaming'

/** Reads what people and other tools write: "Server-Streaming", "bidi". */
export function grpcCallKind(text: unknown): GrpcCallKind {
  const kind = textOf(text).toLowerCase().replace('-', '_')
  if (kind === 'bidi') return 'bidi_streaming'
  return kind === 'server_streaming' || kind === 'client_streaming' || kind === 'bidi_streaming'
    ? kind
    : 'unary'
}

/** What an operation says of its protocol. The kind of a gRPC call may stand beside it. */
export function protocolConfigOf(operation: Operation, protocol: Protocol): JsonObject {
  const config = recordOf(operation[`x-${protocol}`])
  const kind = protocol === 'grpc' ? (config.kind ?? operation['x-grpc-mode']) : undefined
  return kind === undefined ? config : { ...config, kind }
}
