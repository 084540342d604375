import { isRecord } from '../../base/record'

const kinds = [
  // Of the model behind the assistant.
  'model_missing',
  'model_connection',
  // The API refused: 401 or 403.
  'authentication',
  'contract',
  'desktop_required',
  'network_error',
  'timeout',
  'response_size',
  'redirect_limit',
  'invalid_request',
  // A parameter has none where it needs one.
  'missing_value',
  // A variable that holds a secret has none.
  'empty_secret',
  // Its user has said so.
  'credentials_kept',
  // The credentials of the request are missing or no longer good: it never went out.
  'sign_in',
] as const

export type RequestErrorKind = (typeof kinds)[number] | 'unknown'

export interface RequestError extends Error {
  code: RequestErrorKind
  isHeldBack?: boolean
}

export const requestError = (code: RequestErrorKind, message: string): RequestError =>
  Object.assign(new Error(message), { code })

/** Of a request with a mistake that its server could answer as well: whoever wants to see that can send it as it is. */
export const heldBack = (code: RequestErrorKind, message: string): RequestError =>
  Object.assign(requestError(code, message), { isHeldBack: true })

export const isHeldBack = (error: unknown): boolean => isRecord(error) && error.isHeldBack === true

const isKind = (code: unknown): code is (typeof kinds)[number] => (kinds as readonly unknown[]).includes(code)

const timeOut = /timed?\s?out/
const timeOutOrAbort = /timed?\s?out|aborted/
const network =
  /failed to fetch|networkerror|load failed|fetch failed|websocket|enotfound|econnrefused|econnreset|eai_again|offline|cors|certificate|ssl|tls|socket hang up|dns|parse error: expected http/
const tooLarge = /maximum response size|maxresponsesize|response.*too large/s
const setup =
  /invalid|must be|required|enter |provide|expected|not a valid|use http|use ws|base64|too large|first|headers? object/

/** The first that matches a failure's name and message decides. */
const patterns: [RegExp, RequestErrorKind][] = [
  [/exceeded maxredirects|too many redirects|redirect loop/, 'redirect_limit'],
  [/model.*(?:not configured|missing)|no model configured/s, 'model_missing'],
  [/model.*(?:connection|unreachable|failed to connect)/s, 'model_connection'],
  // A proxy that opens no line refuses us, not the API.
  [/\btunnel|\bproxy \S+: 407\b/, 'network_error'],
  [/\b(?:401|403|unauthorized|forbidden)\b/, 'authentication'],
  [/contract.*(?:failed|violation)|schema mismatch|must be number/s, 'contract'],
  [timeOutOrAbort, 'timeout'],
  [network, 'network_error'],
  [tooLarge, 'response_size'],
]

/** Whether a file that the request sends could not be read. */
export const isLocalFileError = (text: string): boolean =>
  /\b(?:ENOENT|EACCES|EPERM|EISDIR)\b/i.test(text) && /\b(?:l?stat|open|read|scandir)\b/i.test(text)

/** @param aborted whether the run was stopped, by its time-out or by the user */
export function classifyRequestError(error: unknown, aborted = false): RequestErrorKind {
  const { code, name = '', message = '' } = (isRecord(error) ? error : {}) as Record<string, unknown>
  if (isKind(code)) return code
  if (aborted || name === 'AbortError') return 'timeout'
  // A server may answer with a whole page.
  const text = `${name} ${message}`.slice(0, 10_000).toLowerCase()
  if (isLocalFileError(text)) return 'invalid_request'
  const match = patterns.find(([pattern]) => pattern.test(text))
  // A browser's failed fetch says no more than this.
  return match?.[1] ?? (name === 'TypeError' ? 'network_error' : 'unknown')
}

export type ErrorDisplayKind =
  | 'model_missing'
  | 'model_connection'
  | 'authentication'
  | 'contract'
  | 'desktop'
  | 'network'
  | 'timeout'
  | 'config'
  | 'unknown'

export interface FailureText {
  code?: string
  message?: string
}

/** What the error card's title names. */
export function errorDisplayKind({ code, message = '' }: FailureText): ErrorDisplayKind {
  const kind = code || classifyRequestError({ message })
  switch (kind) {
    case 'model_missing':
    case 'model_connection':
    case 'authentication':
    case 'contract':
    case 'timeout':
      return kind
    case 'desktop_required':
      return 'desktop'
    case 'network_error':
      return 'network'
    case 'redirect_limit':
    case 'response_size':
    case 'invalid_request':
    case 'missing_value':
    case 'empty_secret':
    case 'sign_in':
      return 'config'
  }
  const text = message.toLowerCase()
  if (timeOutOrAbort.test(text)) return 'timeout'
  if (network.test(text)) return 'network'
  return setup.test(text) ? 'config' : 'unknown'
}

/** Members of `RunnerSettings`, and sections of the application's settings. */
export type SettingHint = 'maxResponseSize' | 'timeoutMs' | 'proxy' | 'tls' | 'maxRedirects'

/** The setting that most likely caused the failure. */
export function settingHintForError({ code, message = '' }: FailureText): SettingHint | undefined {
  const text = message.toLowerCase()
  if (code === 'desktop_required') return undefined
  if (code === 'response_size' || tooLarge.test(text)) return 'maxResponseSize'
  if (code === 'timeout' || timeOut.test(text)) return 'timeoutMs'
  if (/proxy|tunnel|407/.test(text)) return 'proxy'
  if (/certificate|ssl|tls|cert_has_expired|self.signed/.test(text)) return 'tls'
  return code === 'redirect_limit' || text.includes('redirect') ? 'maxRedirects' : undefined
}
