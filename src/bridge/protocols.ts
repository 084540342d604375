/*
 * Types alone: what the page and the host say to each other about sending requests, live sessions,
 * agents, sign-in, mocks and the developer MCP server. ProtocolRequests maps the name of each
 * request to its ask and its answer, and the interfaces above it are the parts of these. A
 * sessionId or callId ties later requests and events to the call that began them. Most answers are
 * wrapped in Answer; the oauth2 requests are not.
 */
import type { Answer, Opaque, TextMap } from './answers'

/** How a request leaves the machine. */
export interface TransportOptions {
  /**
   * Only mode is required. The type does not tie url to 'custom', so that mode can arrive without
   * an address.
   */
  proxy?: {
    mode: 'off' | 'system' | 'custom'
    url?: string
    username?: string
    password?: string
    /** One host per line; commas separate too. */
    bypass?: string
  }
  tls?: {
    strictSSL?: boolean
    /**
     * A switch apart from caCertPath, so a path may be present while this is false.
     */
    caEnabled?: boolean
    caCertPath?: string
    clientCertificates?: Opaque[]
  }
}

/**
 * The strictSSL in here is separate from the one in TransportOptions.tls. ProtocolSendOptions can
 * carry both, and setting one leaves the other as it was.
 */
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
  /**
   * Names the operation within spec by its path and method, so the two have to agree with that
   * document.
   */
  target: { path: string; method: string }
  scripts?: { before?: string; after?: string }
  /**
   * The four sets of variables travel side by side and not merged, so a name may stand in several
   * of them with different values.
   */
  variables?: TextMap
  collectionVariables?: TextMap
  globals?: TextMap
  localVariables?: TextMap
  serverUrl?: string
  values?: {
    path?: TextMap
    /**
     * Values of any kind, unlike path, header and cookie, which are text maps: a query parameter
     * may be a list or an object.
     */
    query?: Record<string, unknown>
    /** The whole query as one text. */
    querystring?: string
    header?: TextMap
    cookie?: TextMap
    body?: unknown
  }
  /**
   * Required even for a single send. SessionEvent has the same field, by which events can be
   * matched to their request.
   */
  sessionId: string
  timeoutMs?: number
  maxStreamMs?: number
  maxEvents?: number
  maxResponseSize?: number
  auth?: Opaque
  runner?: RunnerOptions
  transport?: TransportOptions
}

/**
 * Order events by seq and not by at, since two events may share the same time. Only the first four
 * fields are certain; which of the others are there differs from event to event.
 */
export interface SessionEvent {
  sessionId: string
  /** Rises by one with each event of a session. */
  seq: number
  at: number
  direction: 'in' | 'out' | 'meta'
  kind?: string
  event?: string
  data?: unknown
  error?: unknown
  meta?: unknown
  state?: string
}

export interface ScriptReport {
  prerequest: unknown[]
  test: unknown[]
  /**
   * The type allows skipped beside either value of passed, so a count of passed tests has to look
   * at both.
   */
  assertions: { name: string; passed: boolean; skipped?: boolean; error?: { message: string } }[]
  passed: boolean
  console: unknown[]
}

export interface ProtocolResponse {
  status: number
  statusText?: string
  /**
   * A header that occurs several times, such as set-cookie, may come as a list. Handle both forms
   * before calling string methods.
   */
  headers: Record<string, string | string[]>
  body: unknown
  [field: string]: unknown
}

export interface ProtocolSendResult {
  warnings?: string[]
  events?: SessionEvent[]
  /**
   * All three are optional and do not exclude each other. An answer that counts as a success can
   * still hold an error in here, so check for it before reading response.
   */
  result: {
    response?: ProtocolResponse
    scripts?: ScriptReport
    error?: { code?: string; message: string }
  }
}

/**
 * Fields beyond these two are not checked, so what each kind needs in addition is left to the
 * caller.
 */
export interface SessionOpenOptions {
  sessionId: string
  kind: 'websocket' | 'grpc' | 'mcp'
  [field: string]: unknown
}

/**
 * Only accessToken is certain. 'oauth2:refresh' demands a refreshToken, so a token without one
 * cannot be renewed that way.
 */
export interface OAuth2Token {
  accessToken: string
  tokenType?: string
  refreshToken?: string
  /** Milliseconds since the epoch. */
  expiresAt?: number
  scope?: string
  [field: string]: unknown
}

export interface RunningMock {
  id: string
  url: string
  lanUrl?: string
  basePath: string
  documentName: string
  routes: { method: string; path: string; status: number }[]
  /**
   * A number as of the answer: it does not change in an object that the page already holds, so ask
   * 'mock:list' again.
   */
  requestCount: number
}

export interface MockRequestRecord {
  timestamp: number
  method: string
  path: string
  matchedRoute?: string
  body?: unknown
}

/**
 * Everything may be left out, whereas RunningMock always states its basePath and documentName.
 */
export interface MockOptions {
  documentId?: string
  documentName?: string
  port?: number
  basePath?: string
  latencyMs?: number
  /**
   * Each override may replace just one part: { status: 503 } names neither a body nor a media
   * type.
   */
  overrides?: Record<string, { status?: number; body?: string; media?: string }>
}

export interface DevMcpTarget {
  id: string
  label: string
  path: string
  scope: string
  configured: boolean
}

/**
 * Only running is certain. The type does not promise a port or url even while it is true.
 */
export interface DevMcpStatus {
  running: boolean
  port?: number
  url?: string
  endpoint?: string
  specPath?: string
  token?: string
}

/**
 * The index signature lets each request add its own options, such as the name of a tool, without
 * the compiler checking them.
 */
type WithSession = { sessionId: string; [option: string]: unknown }

export interface ProtocolRequests {
  'protocol:send': (ask: ProtocolSendOptions) => Answer<ProtocolSendResult>
  'protocol:discover': (ask: Opaque) => Answer<{ discovery: Opaque }>
  'protocol:select-proto': (ask: { directory: boolean; title: string }) => Answer<{
    /**
     * A list even when a single file was asked for, and absent when the answer names no file.
     */
    protoPaths?: string[]
    includeDirs?: string[]
  }>
  'protocol:prepare': (ask: { spec: unknown; target: unknown }) => Answer<Opaque>
  'protocol:writeback': (ask: Opaque) => Answer<Opaque>
  'protocol:probe-streaming': (ask: { url: string; [option: string]: unknown }) => Answer<Opaque>
  'protocol:stats': () => Answer<Opaque>

  'session:open': (ask: SessionOpenOptions) => Answer<{
    sessionId: string
    warnings?: string[]
    methodKind?: string
    events?: SessionEvent[]
  }>
  'session:send': (ask: { sessionId: string; message: unknown }) => Answer<{ details?: unknown }>
  'session:get-state': (ask: { sessionId: string }) => Answer<{ events: SessionEvent[] }>
  'session:finish': (ask: { sessionId: string }) => Answer<{ events?: SessionEvent[] }>
  'session:close': (ask: WithSession) => Answer
  'session:mcp:list-tools': (ask: WithSession) => Answer<Opaque>
  'session:mcp:list-prompts': (ask: WithSession) => Answer<Opaque>
  'session:mcp:list-resources': (ask: WithSession) => Answer<Opaque>
  'session:mcp:ping': (ask: WithSession) => Answer<Opaque>
  'session:mcp:call-tool': (ask: WithSession) => Answer<Opaque>
  'session:mcp:get-prompt': (ask: WithSession) => Answer<Opaque>
  'session:mcp:read-resource': (ask: WithSession) => Answer<Opaque>
  'session:mcp:request': (ask: WithSession) => Answer<Opaque>
  'session:mcp:notify': (ask: WithSession) => Answer<Opaque>

  'a2a:send': (ask: {
    /**
     * Chosen by the caller. 'a2a:cancel' names the call by it, so calls that run at once need
     * different ones. A2aRequests in services/a2a.ts declares this request too, with home added:
     * keep the two in step.
     */
    callId: string
    endpoint: string
    method: string
    params: unknown
    headers: TextMap
    timeoutMs: number
    maxResponseSize: number
    maxEvents: number
  }) => Answer<{ result: unknown }>
  'a2a:cancel': (ask: { callId: string }) => Answer
  'mcp:stdio-policy': () => Answer<{
    enabled: boolean
    allowCommands: string[]
    allowEnv: string[]
    allowCwdRoots: string[]
  }>

  /** These three fail by throwing: the page reads the message of the rejection. */
  'oauth2:authorize': (ask: Opaque) => OAuth2Token
  'oauth2:refresh': (ask: { config: Opaque; refreshToken: string }) => OAuth2Token
  'oauth2:cancel': () => void

  'mock:start': (ask: { spec: unknown } & MockOptions) => Answer<{ mock: RunningMock }>
  'mock:list': () => Answer<{ mocks: RunningMock[] }>
  /** Without an id every mock stops. */
  'mock:stop': (ask: { mockId?: string }) => Answer
  'mock:requests': (ask: { mockId: string; limit?: number; clear?: boolean }) => Answer<{
    requests: MockRequestRecord[]
  }>

  'devmcp:targets': (ask: { specPath: string }) => Answer<{ targets: DevMcpTarget[] }>
  'devmcp:set': (ask: Opaque) => Answer
  'devmcp:remove': (ask: { target: string; specPath: string }) => Answer
  'devmcp:snippets': (ask: Opaque) => Answer<{ snippets: unknown }>
  'devmcp:check': (ask: { specPath: string; baseUrl?: string }) => Answer<{
    /**
     * The three fields are optional one by one, so do not take toolCount for the length of tools
     * without checking that both are there.
     */
    toolCount?: number
    toolDetails?: unknown[]
    tools?: string[]
  }>
  'devmcp:http-start': (ask: {
    specPath: string
    baseUrl?: string
    port?: number
    mockPort?: number
  }) => Answer<{ status: DevMcpStatus }>
  'devmcp:http-stop': () => Answer<{ status: DevMcpStatus }>
  'devmcp:http-status': () => Answer<{ status: DevMcpStatus }>
}
