import { isRecord, type JsonObject } from '../../base/record'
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

/** A message as a document has it: whoever writes one by hand may give its text alone. */
export function writtenMessage(value: unknown): JsonObject | undefined {
  if (typeof value === 'string') return { type: 'text', body: value }
  return isRecord(value) ? value : undefined
}
