import type { JsonObject } from '../../base/record'
import type { Operation } from '../../openapi/document'
import { PROTOCOLS } from '../../openapi/operation-protocol'
import { debugRequestKey, type SavedDebugRequest } from './saved-debug-request'
import { protocolsWithoutCredentials, requestWithoutCredentials } from './without-credentials'

/** What the user changed about an operation's request and has not written into the document. */
export interface DebugDraft {
  request?: Partial<SavedDebugRequest>
  summary?: string
  /** The "x-…" objects of protocols. */
  protocol: Record<string, JsonObject>
}

const protocolKeys: readonly string[] = PROTOCOLS.map((protocol) => `x-${protocol}`)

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
