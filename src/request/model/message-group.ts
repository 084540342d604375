import type { Schema } from '../../openapi/document'

/** A named message of a WebSocket or gRPC request. */
export interface MessageGroup {
  id: string
  name: string
  type: 'text' | 'json' | 'binary'
  /** Base64 for "binary". */
  body: string
  /** The reply that was captured for it. */
  response?: string
  description?: string
  requestSchema?: Schema
  responseSchema?: Schema
}
