import { newId } from '../../base/id'
import type { Operation } from '../../openapi/document'
import type { Protocol } from '../../openapi/operation-protocol'
import type { AuthConfig } from './auth/auth-config'
import type { MessageGroup } from './message-group'
import { requestProtocols } from './request-protocols'
import type { SavedDebugRequest } from './saved-debug-request'

/** A request of a document that is not, or not yet, one of its operations. People know it as a quick request. */
export interface ScratchRequest {
  id: string
  documentId: string
  protocol: Protocol
  method: string
  /** Proposed when the request is added to the document. */
  suggestedPath: string
  title: string
  operation: Operation
  request: SavedDebugRequest
  auth: AuthConfig
  /** WebSocket and gRPC only. */
  messages?: MessageGroup[]
  /** False for a draft, which lives as long as its tab. */
  saved: boolean
  createdAt: number
  updatedAt: number
}

export type RequestLists = Record<string, ScratchRequest[]>

/** Quick requests by the id of their document, in the order of their making. An id occurs once in both together. */
export interface ScratchRequests {
  byDocument: RequestLists
  /** Not saved: they go when their tab is closed. */
  drafts: RequestLists
}

export interface ScratchRequestOptions {
  now?: number
  id?: string
  labels?: { summary?: string; messageName?: string }
}

export function createScratchRequest(
  documentId: string,
  protocol: Protocol,
  { now = Date.now(), id = newId(), labels = {} }: ScratchRequestOptions = {},
): ScratchRequest {
  const { method, suggestedPath, url, urlMember, config = {}, body, messageType } = requestProtocols[protocol]
  const summary = labels.summary ?? 'New request'
  const bodyText = body?.(config) ?? ''
  const response = {
    description: 'Successful response',
    ...(protocol === 'sse' && { content: { 'text/event-stream': { itemSchema: { type: 'object' } } } }),
  }
  return {
    id,
    documentId,
    protocol,
    method,
    suggestedPath,
    title: summary,
    operation: {
      summary,
      ...(protocol !== 'http' && { 'x-protocol': protocol }),
      ...(urlMember && { [`x-${protocol}`]: { [urlMember]: url, ...config } }),
      responses: { 200: response },
    },
    request: {
      serverOverrideId: null,
      url,
      method,
      body: bodyText,
      bodyType: protocol === 'websocket' ? 'text/plain' : 'application/json',
      headers: '{}',
      values: {},
      scripts: { before: '', after: '' },
      parameters: [],
      settings: {},
    },
    auth: { type: 'none' },
    ...(messageType && {
      messages: [{ id: newId(), name: labels.messageName ?? 'Message 1', type: messageType, body: bodyText }],
    }),
    saved: false,
    createdAt: now,
    updatedAt: now,
  }
}
