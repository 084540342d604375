import { textOf } from '../../base/record'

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
