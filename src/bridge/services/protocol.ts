import type { DiscoveryResult } from '../../request/model/discovery-result'
import type { Answer, Opaque, TextMap } from '../answers'
import { operationsOver, runsLong, same, waitsForPerson } from '../invoker'
import type { Line } from '../line'
import type { DiscoverOptions } from './discovery'
import type { SessionEvent } from './session'
import type { TransportOptions } from './transport'

export type { TransportOptions }

export interface RunnerOptions {
  requester?: {
    followRedirects?: boolean
    maxRedirects?: number
    strictSSL?: boolean
    disableCookies?: boolean
    protocolVersion?: 'http1' | 'http2' | 'auto'
  }
}

export interface ProtocolSendOptions {
  /** An OpenAPI 3.2 document that holds only the one operation. */
  spec: Opaque
  target: { path: string; method: string }
  scripts?: { before?: string; after?: string }
  variables?: TextMap
  collectionVariables?: TextMap
  globals?: TextMap
  localVariables?: TextMap
  serverUrl?: string
  values?: {
    path?: TextMap
    query?: Record<string, unknown>
    /** The whole query as one text. */
    querystring?: string
    header?: TextMap
    cookie?: TextMap
    body?: unknown
  }
  sessionId: string
  timeoutMs?: number
  maxStreamMs?: number
  maxEvents?: number
  maxResponseSize?: number
  auth?: Opaque
  runner?: RunnerOptions
  transport?: TransportOptions
}

export interface ScriptReport {
  prerequest: unknown[]
  test: unknown[]
  assertions: { name: string; passed: boolean; skipped?: boolean; error?: { message: string } }[]
  passed: boolean
  console: unknown[]
}

export interface ProtocolResponse {
  status: number
  statusText?: string
  headers: Record<string, string | string[]>
  body: unknown
  [field: string]: unknown
}

export interface ProtocolSendResult {
  warnings?: string[]
  events?: SessionEvent[]
  result: {
    response?: ProtocolResponse
    scripts?: ScriptReport
    error?: { code?: string; message: string }
  }
}

export interface ProtocolRequests {
  'protocol:send': (ask: ProtocolSendOptions) => Answer<ProtocolSendResult>
  'protocol:discover': (ask: DiscoverOptions) => Answer<{ discovery: DiscoveryResult }>
  'protocol:select-proto': (ask: { directory: boolean; title: string }) => Answer<{
    protoPaths?: string[]
    includeDirs?: string[]
  }>
  'protocol:prepare': (ask: { spec: unknown; target: unknown }) => Answer<Opaque>
  'protocol:writeback': (ask: Opaque) => Answer<Opaque>
  'protocol:probe-streaming': (ask: { url: string; [option: string]: unknown }) => Answer<Opaque>
  'protocol:stats': () => Answer<Opaque>
}

export function protocolApi(line: Line) {
  const { invoker } = operationsOver<ProtocolRequests>(line, {
    'protocol:send': runsLong,
    'protocol:select-proto': waitsForPerson,
  })
  return {
    send: invoker('protocol:send', same<ProtocolSendOptions>),
    // Stores hold functions and proxies beside the data; only the data travels.
    discover: invoker(
      'protocol:discover',
      (options: DiscoverOptions) => JSON.parse(JSON.stringify(options)) as DiscoverOptions,
    ),
    selectProto: invoker('protocol:select-proto', (directory: boolean, title: string) => ({
      directory,
      title,
    })),
    prepare: invoker('protocol:prepare', (spec: unknown, target: unknown) => ({ spec, target })),
    writeback: invoker(
      'protocol:writeback',
      (spec: unknown, prepared: unknown, result: unknown, writeOptions?: Opaque) => ({
        spec,
        prepared,
        result,
        ...writeOptions,
      }),
    ),
    probeStreaming: invoker('protocol:probe-streaming', (url: string, options?: Opaque) => ({
      url,
      ...options,
    })),
    stats: invoker('protocol:stats'),
  }
}
