import { isRecord } from '../../../base/record'
import { tryJson } from '../../../base/try-json'
import { isA2AStreamingMethod, validateA2ARequest } from '../a2a'
import { mapA2aRestRequest } from '../a2a-http'
import { parseJsonOrRequestError } from '../parse-json'
import type { PreparedRequest } from './prepared-request'
import { filledJson, type RequestContext } from './request-context'
import { withoutHeaders } from './request-headers'
import type { RequestState } from './request-state'

/** Whether the answer will come in pieces, as far as the request's body can be read. */
export function isA2aStreaming({
  protocolConfig,
  body: text,
}: Pick<RequestState, 'protocolConfig' | 'body'>): boolean {
  const { binding, method } = protocolConfig
  if (binding && binding !== 'JSONRPC') return isA2AStreamingMethod(method)
  const body = tryJson(text)
  return isA2AStreamingMethod(isRecord(body) && body.method)
}

/** The request as its binding wants it: another address or method, and the headers of the protocol. */
export function applyA2a(prepared: PreparedRequest, context: RequestContext): PreparedRequest {
  const { protocolConfig, bodyType } = context.request
  if (bodyType !== 'application/json') throw new Error('A2A requires application/json.')
  const { binding, method } = protocolConfig
  const isRest = binding === 'HTTP+JSON'
  let text = String(prepared.payload ?? '')
  // Members of the body go into the address, where a variable could no longer be told from a text.
  if (isRest) text = filledJson(text, context)
  const body = tryJson(text) ?? parseJsonOrRequestError(filledJson(text, context), context.t)
  const { version, streaming } = validateA2ARequest(body, protocolConfig)
  const headers = {
    ...withoutHeaders(prepared.headers, 'a2a-version', 'accept', 'content-type'),
    'A2A-Version': version,
    'Content-Type': 'application/json',
    Accept: streaming ? 'text/event-stream' : 'application/json',
  }
  if (binding === 'GRPC') return { ...prepared, headers, payload: text }
  const mapped = mapA2aRestRequest(prepared.url, body, { binding, method })
  return { ...prepared, headers, url: mapped.url, method: mapped.method, payload: mapped.body && text }
}
