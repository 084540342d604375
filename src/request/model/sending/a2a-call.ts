import { textOf } from '../../../base/record'
import { hasScripts } from '../has-scripts'
import { isA2aStreaming } from './prepare-a2a'
import type { PreparedRequest } from './prepared-request'
import type { RequestContext } from './request-context'

/** The call of an agent over gRPC. Fails before anything is sent for what this road can't carry. */
export function a2aCall(
  { url, headers, cookies, query, payload }: PreparedRequest,
  { request }: RequestContext,
) {
  const { settings, protocolConfig, scripts } = request
  if (Object.keys(cookies).length > 0 || Object.keys(query).length > 0) {
    throw new Error('gRPC accepts metadata, not cookies or URL query parameters.')
  }
  if (hasScripts(scripts)) {
    throw new Error('A2A gRPC does not execute HTTP scripts. Clear them before sending.')
  }
  return {
    endpoint: url,
    method: textOf(protocolConfig.method),
    params: JSON.parse(String(payload)) as unknown,
    headers,
    timeoutMs: isA2aStreaming(request) ? settings.maxStreamMs : settings.timeoutMs,
    maxResponseSize: settings.maxResponseSize,
    maxEvents: settings.maxEvents,
  }
}
