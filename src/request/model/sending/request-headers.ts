/*
 * Turns parameter values and typed headers into what a request sends as headers and cookies, and
 * adds the credential. Values first become pairs of name and text, which are then gathered into
 * one record by name. The credential is written into a header record and a query that the caller
 * passes in, so both must exist before authenticate runs.
 */
import { isRecord } from '../../../base/record'
import type { Parameter } from '../../../openapi/document'
import type { SnippetParameter } from '../../../snippets/request'
import { type Pair, sanitizeHeaderValue, serializeParameter } from '../../../snippets/serialize-parameter'
import { applyBrowserAuth } from '../auth/apply-browser-auth'
import type { AuthConfig } from '../auth/auth-config'
import { parseJsonOrRequestError } from '../parse-json'
import { requestError } from '../request-error'
import { textOf } from './request-address'
import { filledInHere, isLocalProcess, isSessionProtocol, type RequestContext } from './request-context'

export type Headers = Record<string, string>

/**
 * The name must come in lower case, as only the record's own names are lowered: "Authorization"
 * would match nothing.
 */
export const hasHeader = (headers: Headers, name: string): boolean =>
  Object.keys(headers).some((other) => other.toLowerCase() === name)

/** A copy without these headers, whatever the case of their names. */
export const withoutHeaders = (headers: Headers, ...names: string[]): Headers =>
  Object.fromEntries(Object.entries(headers).filter(([name]) => !names.includes(name.toLowerCase())))

/** A text as it was typed; a list or an object in the style of its parameter. */
function writtenPairs(
  parameters: readonly Parameter[],
  place: 'header' | 'cookie',
  name: string,
  value: unknown,
): readonly Pair[] {
  // The null check is needed because typeof null is "object" too.
  if (typeof value !== 'object' || value === null) return [[name, textOf(value)]]
  // Undefined for a row that no parameter declares; spreading it adds nothing, so name, place and
  // value are left.
  const declared = parameters.find((each) => each.in === place && each.name === name)
  // Neither place has its texts encoded, as nobody has asked for that.
  const parameter = { ...(declared as Partial<SnippetParameter>), name, in: place, value }
  return serializeParameter(parameter, sanitizeHeaderValue)
}

/** Those of a list or an object go out one by one, unless its style says otherwise. */
export function requestCookies(
  parameters: readonly Parameter[],
  given: Record<string, unknown>,
): Record<string, string> {
  const cookies = new Map<string, string>()
  for (const [name, value] of Object.entries(given)) {
    for (const [key, text] of writtenPairs(parameters, 'cookie', name, value)) {
      // A record holds a name once, so repeats join its text: the pairs id/1 and id/2 become "1;
      // id=2", which reads "id=1; id=2" behind its name.
      cookies.set(key, cookies.has(key) ? `${cookies.get(key)}; ${key}=${text}` : text)
    }
  }
  return Object.fromEntries(cookies)
}

/** The values of the header parameters, and over them the additional headers. */
export function requestHeaders(context: RequestContext, headerValues: Record<string, unknown>): Headers {
  if (isLocalProcess(context)) return {}
  const headers = Object.fromEntries(
    Object.entries(headerValues).flatMap(([name, value]) =>
      writtenPairs(context.request.parameters, 'header', name, value),
    ),
  )
  for (const [name, value] of Object.entries(additionalHeaders(context))) {
    headers[name] = filledInHere(value, context)
  }
  return headers
}

function additionalHeaders({ request, t }: RequestContext): Headers {
  const headers = parseJsonOrRequestError(request.headersText || '{}', t)
  // Values must be texts already: {"X-Count": "1"} passes, {"X-Count": 1} fails.
  const isValid = isRecord(headers) && Object.values(headers).every((value) => typeof value === 'string')
  if (!isValid) throw requestError('invalid_request', t('debug.errors.headersObject'))
  return headers as Headers
}

/** Adds the credential, in place, where the host doesn't. */
export function authenticate(context: RequestContext, headers: Headers, query: Record<string, unknown>) {
  const { protocol, auth, t } = context
  if (protocol === 'grpc' && auth.type === 'apikey' && auth.in === 'query') {
    throw requestError('invalid_request', t('debug.errors.grpcApiKeyMeta'))
  }
  // Only texts at the top level are filled in; nested objects pass through as they are, which is
  // why addToken fills in its token itself.
  const texts = Object.entries(auth).map(([name, value]) => [
    name,
    typeof value === 'string' ? filledInHere(value, context) : value,
  ])
  const filled = Object.fromEntries(texts) as AuthConfig
  if (auth.type === 'oauth2' && isSessionProtocol(protocol)) addToken(context, headers)
  else applyBrowserAuth(filled, headers, query as Headers, t)
}

function addToken(context: RequestContext, headers: Headers): void {
  const { parameters, oauth2Token } = context.auth
  const token = parameters?.accessToken ?? oauth2Token?.accessToken
  // An authorization header that is already there wins over the token.
  if (!token || hasHeader(headers, 'authorization')) return
  // Empty text falls through to the next choice; the last "Bearer" catches a prefix that is
  // nothing but blanks.
  const prefix = String(parameters?.headerPrefix || oauth2Token?.tokenType || 'Bearer').trim() || 'Bearer'
  // "bearer" in any case becomes "Bearer", while another scheme keeps its spelling.
  const scheme = prefix.toLowerCase() === 'bearer' ? 'Bearer' : prefix
  headers.Authorization = `${scheme} ${filledInHere(String(token), context)}`
}
