import { base64 } from '../../../base/base64'
import { fillTexts, halfBraces, inBraces } from '../../../base/names-in-braces'
import { userOf } from '../address-user'
import { isCookie } from '../auth/auth-fields'
import { bodyFileOf } from '../body-formats'
import { isFormType, isFullFormType } from '../form-rows'
import { heldBack, requestError } from '../request-error'
import { valueText } from '../value-text'
import { withKeys } from './keys-beside'
import { withoutOpenPairs } from './open-query'
import { applyA2a } from './prepare-a2a'
import type { PreparedRequest } from './prepared-request'
import { isSameQueryValue, queryOf } from './query-rows'
import { placedParameters, requestAddress, withQuery } from './request-address'
import {
  filledInHere,
  isLocalProcess,
  isResolvedByHost,
  isSessionProtocol,
  type RequestContext,
} from './request-context'
import {
  authenticate,
  type Headers,
  hasHeader,
  requestCookies,
  requestHeaders,
  withoutHeaders,
} from './request-headers'
import { checkGraphqlBody, requestPayload } from './request-payload'
import { collectValues, type RequestValues } from './request-values'

/** Where the request goes, and as whom. */
export function connectionOf(context: RequestContext): Omit<PreparedRequest, 'payload'> {
  const { path, query = {}, header = {}, cookie = {} } = withKeys(requestValues(context), context)
  const headers = requestHeaders(context, header)
  const isComplete = isResolvedByHost(context)
  if (!isComplete && !isLocalProcess(context)) authenticate(context, headers, query)
  const { request, isLiteral, auth } = context
  const open = withoutOpenPairs(request.url, isComplete && !isLiteral ? query : undefined)
  const url = open.restore(requestAddress({ ...context, request: { ...request, url: open.url } }, path ?? {}))
  // What stands in the address already goes out as it was typed there.
  const typed = queryOf(url)
  for (const [name, value] of Object.entries(query)) {
    if (isSameQueryValue(value, typed.get(name))) delete query[name]
  }
  const hasQuery = url !== '' && context.protocol !== 'grpc'
  if (hasQuery && !URL.canParse(url)) {
    const kind = context.protocol === 'websocket' ? 'useWsUrl' : 'useHttpUrl'
    throw requestError('invalid_request', context.t(`debug.errors.${kind}`))
  }
  if (hasQuery && auth.type === 'none' && !hasHeader(headers, 'authorization')) {
    Object.assign(headers, credentialsIn(url))
  }
  return {
    url: hasQuery ? withQuery(url, isComplete ? {} : query) : url,
    method: context.request.requestMethod,
    query,
    headers,
    cookies: {
      ...requestCookies(context.request.parameters, cookie),
      ...(isComplete && isCookie(auth) && { [filledInHere(auth.key ?? '', context)]: auth.value ?? '' }),
    },
  }
}

function credentialsIn(url: string): Headers {
  const user = userOf(url)
  if (!user) return {}
  return { Authorization: `Basic ${base64(new TextEncoder().encode(`${user.username}:${user.password}`))}` }
}

/** Fails with a message for the user, and a code where the kind of failure is known. */
export function prepareRequest(context: RequestContext): PreparedRequest {
  const { protocol } = context
  checkBraces(context)
  const prepared = { ...connectionOf(context), payload: requestPayload(context) }
  if (protocol === 'graphql') checkGraphqlBody(String(prepared.payload ?? ''), context)
  const complete = protocol === 'a2a' ? applyA2a(prepared, context) : prepared
  return { ...complete, headers: withContentType(complete.headers, context) }
}

/** Half a variable would go out as it is, and a server may well take it. */
function checkBraces({ request, isLiteral, isAsItIs, t }: RequestContext): void {
  if (isLiteral || isAsItIs) return
  const { url, body, headersText, values } = request
  const typed = Object.values(values).flatMap(({ value, enabled }) => (enabled ? valueText(value) : []))
  const written = [url, headersText, body, ...typed].map(halfBraces).find(Boolean)
  if (written) throw heldBack('invalid_request', t('debug.errors.halfBraces', { written }))
}

/** The values as they go out, their names and texts filled in; those of the path wait for the address. */
function requestValues(context: RequestContext): RequestValues {
  if (isLocalProcess(context)) return {}
  const { request, document, t, isAsItIs } = context
  const { path, ...others } = collectValues(placedParameters(context), request.values, t, document, isAsItIs)
  const fill = (value: unknown) => fillTexts(value, (name) => filledInHere(inBraces(name), context))
  const filled = Object.entries(others).map(([location, values]) => [
    location,
    Object.fromEntries(
      Object.entries(values).map(([name, value]) => [filledInHere(name, context), fill(value)]),
    ),
  ])
  return { path, ...Object.fromEntries(filled) }
}

function withContentType(headers: Headers, { request, protocol }: RequestContext): Headers {
  const { body, bodyType } = request
  const [, typed = ''] = Object.entries(headers).find(([name]) => /^content-type$/i.test(name)) ?? []
  if (isFullFormType(typed, bodyType)) return headers
  if (isFormType(bodyType)) return { ...withoutHeaders(headers, 'content-type'), 'Content-Type': bodyType }
  if (
    !(body || bodyFileOf(request)) ||
    !bodyType ||
    isSessionProtocol(protocol) ||
    hasHeader(headers, 'content-type')
  )
    return headers
  return { ...headers, 'Content-Type': bodyType }
}
