import type { JsonObject } from '../../base/record'
import type { Operation } from '../../openapi/document'
import { debugRequestKey, type SavedDebugRequest } from './saved-debug-request'
import { protocolsWithoutCredentials, requestWithoutCredentials } from './without-credentials'

/** What the user changed about an operation's request and has not written into the document. */
export interface DebugDraft {
  request?: Partial<SavedDebugRequest>
  summary?: string
  /** The "x-…" objects of protocols. */
  protocol: Record<string, JsonObject>
}

const protocolKeys = ['x-sse', 'x-websocket', 'x-graphql', 'x-grpc', 'x-mcp', 'x-a2a']

export function debugDraftOf(operation: Operation): DebugDraft {
  const configs = Object.entries(operation).filter(([key]) => protocolKeys.includes(key))
  return {
    request: operation[debugRequestKey] as DebugDraft['request'],
    summary: operation.summary,
    protocol: Object.fromEntries(configs) as DebugDraft['protocol'],
  }
}

export const draftWithoutCredentials = ({ request, summary, protocol }: DebugDraft): DebugDraft => ({
  request: request && requestWithoutCredentials(request),
  summary,
  protocol: protocolsWithoutCredentials(protocol),
})
