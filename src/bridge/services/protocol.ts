import type { AuthConfig } from '../../request/model/auth/auth-config'
import type { CredentialHome } from '../../request/model/credentials/credential-home'
import type { DiscoveryResult } from '../../request/model/discovery-result'
import type { HttpSettings } from '../../request/model/runner-settings'
import type { ScriptReport } from '../../request/model/script-report'
import type { SentRequest } from '../../request/model/sent-request'
import type { Answer, Failure, Opaque, TextMap } from '../answers'
import { operationsOver, runsLong, same, waitsForPerson } from '../invoker'
import type { Line } from '../line'
import type { DiscoverOptions } from './discovery'
import type { SessionEvent } from './session'

export interface RunnerOptions {
  requester?: Partial<HttpSettings>
}

export interface ProtocolSendOptions {
  /**
   * Whose request it is. Its credentials go nowhere else without a question, and cookies come back only with requests of
   * the document that received them. Without it the request is nobody's, and has none.
   */
  home?: CredentialHome
  /** An OpenAPI 3.2 document that holds only the one operation. */
  spec: Opaque
  /** The path as it goes out, percent-encoded; or a template that `values.path` fills. */
  target: { path: string; method: string }
  scripts?: { before?: string; after?: string }
  /** Of the environment. Each scope as a whole: what it lacks is unknown to the request. */
  variables?: TextMap
  collectionVariables?: TextMap
  globals?: TextMap
  localVariables?: TextMap
  /** What {{baseUrl}} stands for. In none of the scopes: scripts would leave it there as a variable. */
  baseUrl?: string
  /** What scripts hear of the request and of its environment. */
  requestName?: string
  environmentName?: string
  /** The origin of the URL. */
  serverUrl?: string
  /** Their texts may hold {{name}}, unless no scope of variables is given. */
  values?: {
    path?: Record<string, unknown>
    query?: Record<string, unknown>
    /** The whole query, as one text or under the name of its parameter. */
    querystring?: string | Record<string, unknown>
    header?: Record<string, unknown>
    cookie?: Record<string, unknown>
    /** JSON as text or value. A form as [name, text] or [name, { __file: path }], one pair for each file; a part's media type may follow, and the name of its file. { __file: path } alone is a whole file. */
    body?: unknown
  }
  /** Its body may be wrong: somebody wants to see what the server says. */
  isAsItIs?: boolean
  /** `session:close` with it ends the request. */
  sessionId: string
  /** 0 waits for ever. */
  timeoutMs?: number
  /** The same for an event stream. */
  maxStreamMs?: number
  maxEvents?: number
  /** An event stream that is still open after `maxStreamMs`, or `maxEvents`, is complete; else it has failed. */
  endsStreams?: boolean
  /** In bytes, unpacked. */
  maxResponseSize?: number
  /** Cookies in place of those that the program keeps; the answer has them as they are after it. */
  keptCookies?: Opaque[]
  auth?: AuthConfig
  runner?: RunnerOptions
}

/** Of an answer that takes its time: what has come since the last part. */
export interface AnswerPart {
  /** With the first one. */
  head?: Pick<ProtocolResponse, 'status' | 'statusText' | 'headers'>
  text: string
  /** Of all that has come, in bytes. */
  size: number
}

/** The kind of the session event that carries one. */
export const answerPart = 'answer-part'

export interface ProtocolResponse {
  status: number
  statusText: string
  /** Repeated ones as a list. */
  headers: Record<string, string | string[]>
  body: string
  /** A picture or a PDF document as a data URL; `body` is empty then unless it is written as text. */
  media?: string
  /** The bytes of a text as base64, where it came in another character set or with a mark at its start. */
  bytes?: string
  /** Those that its server gets back with the next request, by name. */
  cookies?: Record<string, string>
  /** What is wrong with the body's bytes: they are packed or written in another way than the headers say. */
  unreadable?: string
  /** Of the body in bytes, decompressed. */
  size: number
  /** Where redirects have led. */
  url: string
  /** Where the request was sent at first, if redirects have led elsewhere. */
  redirectedFrom?: string
  durationMs: number
}

export interface ProtocolSendResult {
  warnings: string[]
  /** The newest of an event stream, which have been sent as they came too; none for any other answer. */
  events: SessionEvent[]
  result: {
    request: SentRequest
    response: ProtocolResponse
    scripts?: ScriptReport
    keptCookies?: Opaque[]
    error?: undefined
  }
}

/** A request that got no answer. Some readers look for the error in the result, others beside it. */
interface ProtocolSendFailure extends Failure {
  warnings?: undefined
  events?: undefined
  result: {
    error: { code?: string; message: string }
    /** Absent when nothing went out. */
    request?: SentRequest
    response?: undefined
    /** What they did before the failure. */
    scripts?: ScriptReport
    keptCookies?: undefined
  }
}

export type ProtocolSendAnswer = Extract<Answer<ProtocolSendResult>, { success: true }> | ProtocolSendFailure

export interface ProtocolRequests {
  /** Somebody is about to send: the host loads what that takes. */
  'protocol:get-ready': (ask: { withScripts: boolean }) => void
  'protocol:send': (ask: ProtocolSendOptions) => ProtocolSendAnswer
  'protocol:discover': (ask: DiscoverOptions) => Answer<{ discovery: DiscoveryResult }>
  'protocol:select-proto': (ask: { directory: boolean; title: string }) => Answer<{
    protoPaths?: string[]
    includeDirs?: string[]
  }>
}

export function protocolApi(line: Line) {
  const { invoker } = operationsOver<ProtocolRequests>(line, {
    'protocol:send': runsLong,
    'protocol:discover': waitsForPerson,
    'protocol:select-proto': waitsForPerson,
  })
  return {
    getReady: invoker('protocol:get-ready', (withScripts: boolean) => ({ withScripts })),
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
  }
}
