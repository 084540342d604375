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

/** As it is kept: without typed credentials, and with its body once, while that is still the document's own. */
export function packDraft({ request, summary, protocol }: DebugDraft): JsonObject {
  const kept = request && requestWithoutCredentials(request)
  const isDocumented = kept?.documented && kept.documented.body === kept.body
  const documented = isDocumented ? { ...kept.documented, body: undefined } : kept?.documented
  return {
    request: documented ? { ...kept, documented } : kept,
    summary,
    protocol: protocolsWithoutCredentials(protocol),
  }
}

export function unpackDraft(stored: unknown): DebugDraft {
  const draft = stored as DebugDraft
  const { documented, body = '' } = draft.request ?? {}
  return documented && documented.body === undefined
    ? { ...draft, request: { ...draft.request, documented: { ...documented, body } } }
    : draft
}
