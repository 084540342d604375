/*
 * Turns a prepared request into the order for a gRPC, MCP or WebSocket connection, with the
 * settings' limits and the rest of the protocol's configuration.
 */
import { textOf } from '../../../base/record'
import type { PreparedRequest } from './prepared-request'
import { isLocalProcess, type RequestContext } from './request-context'

/** What the host is told to open a connection that messages will follow. */
export function sessionOrder({ url, headers }: PreparedRequest, context: RequestContext) {
  const { protocolConfig, settings } = context.request
  const { callKind: _, messages: __, ...config } = protocolConfig
  const { timeoutMs, maxStreamMs, maxEvents, maxResponseSize } = settings
  // The configuration is typed by hand and may hold any key, so it comes first: a "headers" or
  // "timeoutMs" in it gives way to the real one, as does a "kind" below.
  const options = { ...config, headers, maxEvents, maxResponseSize, timeoutMs }
  switch (context.protocol) {
    case 'grpc':
      return {
        ...options,
        kind: 'grpc' as const,
        address: url,
        service: textOf(config.service),
        method: textOf(config.method),
        metadata: headers,
        deadlineMs: timeoutMs,
        streamDeadlineMs: maxStreamMs,
      }
    case 'mcp':
      return {
        ...options,
        kind: 'mcp' as const,
        endpoint: url,
        transport: isLocalProcess(context) ? ('stdio' as const) : ('http' as const),
      }
    default:
      return { ...options, kind: 'websocket' as const, url }
  }
}
