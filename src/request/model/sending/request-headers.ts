import { isRecord } from '../../../base/record'
import { applyBrowserAuth } from '../auth/apply-browser-auth'
import type { AuthConfig } from '../auth/auth-config'
import { parseJsonOrRequestError } from '../parse-json'
import { requestError } from '../request-error'
import { textOf } from './request-address'
import { filledInHere, isLocalProcess, isSessionProtocol, type RequestContext } from './request-context'

export type Headers = Record<string, string>

export const hasHeader = (headers: Headers, name: string): boolean =>
  Object.keys(headers).some((other) => other.toLowerCase() === name)

/** A copy without these headers, whatever the case of their names. */
export const withoutHeaders = (headers: Headers, ...names: string[]): Headers =>
  Object.fromEntries(Object.entries(headers).filter(([name]) => !names.includes(name.toLowerCase())))

/** The values of the header parameters, and over them the additional headers. */
export function requestHeaders(context: RequestContext, headerValues: Record<string, unknown>): Headers {
  if (isLocalProcess(context)) return {}
  const headers = Object.fromEntries(
    Object.entries(headerValues).map(([name, value]) => [
      name,
      Array.isArray(value) ? value.map(textOf).join(',') : textOf(value),
    ]),
  )
  for (const [name, value] of Object.entries(additionalHeaders(context))) {
    headers[name] = filledInHere(value, context)
  }
  return headers
}

function additionalHeaders({ request, t }: RequestContext): Headers {
  const headers = parseJsonOrRequestError(request.headersText || '{}', t)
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
  const token = parameters?.accessToken || oauth2Token?.accessToken
  if (!token || hasHeader(headers, 'authorization')) return
  const prefix = String(oauth2Token?.tokenType || parameters?.headerPrefix || 'Bearer').trim() || 'Bearer'
  const scheme = prefix.toLowerCase() === 'bearer' ? 'Bearer' : prefix
  headers.Authorization = `${scheme} ${filledInHere(String(token), context)}`
}
