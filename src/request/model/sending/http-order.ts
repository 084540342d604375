import { isRecord, type JsonObject } from '../../../base/record'
import type { Operation } from '../../../openapi/document'
import { setOperation } from '../../../openapi/path-item'
import { isCookie } from '../auth/auth-fields'
import { isFormType } from '../form-rows'
import { scopeValues } from '../variables'
import { bodyOfRows } from './form-pairs'
import type { ParsedOperation } from './parsed-operation'
import type { PreparedRequest } from './prepared-request'
import { queryWithout, typedPath, typedQuery } from './request-address'
import { isResolvedByHost, type RequestContext } from './request-context'

/**
 * What the host's engine is told of a request that one answer ends. It runs the scripts, fills in what they may have
 * changed, and signs. The way through the network is for whoever sends to add.
 */
export function httpOrder(request: PreparedRequest, context: RequestContext, parsed: ParsedOperation) {
  const { variables, baseUrl, isLiteral, isAsItIs } = context
  const { others: _, keys: __, ...auth } = context.auth
  const { settings, scripts, bodyType } = context.request
  const { timeoutMs, maxStreamMs, maxEvents, maxResponseSize, ...requester } = settings
  const { op } = parsed
  const { url: address, method, headers, cookies, query, payload } = request
  const url = new URL(address)
  const target = { path: typedPath(address), method }
  const typed = typedQuery(address)
  const isOpen = isResolvedByHost(context)
  return {
    spec: oneOperation(request, context, parsed, target.path),
    target,
    scripts,
    ...(isAsItIs && { isAsItIs }),
    requestName: context.request.summary || op.summary || op.operationId,
    environmentName: context.environmentName,
    // What is filled in already may hold braces that mean nothing.
    ...(isOpen &&
      !isLiteral && {
        variables: scopeValues(variables, 'environment'),
        collectionVariables: scopeValues(variables, 'collection'),
        globals: scopeValues(variables, 'globals'),
        localVariables: scopeValues(variables, 'local'),
        baseUrl,
      }),
    serverUrl: url.origin,
    values: {
      header: headers,
      cookie: cookies,
      ...(typed !== undefined && { querystring: queryWithout(typed, Object.keys(query)) }),
      query,
      body: Array.isArray(payload) ? bodyOfRows(payload, bodyType, parsed) : payload,
    },
    timeoutMs,
    maxStreamMs,
    maxEvents,
    maxResponseSize,
    ...(isOpen && auth.type !== 'none' && !isCookie(auth) && { auth }),
    runner: { requester },
  }
}

/** A document that describes this request alone. The rest of the user's may be megabytes long. */
function oneOperation(
  { url, method, headers, payload }: PreparedRequest,
  { protocol, request }: RequestContext,
  { doc, op }: ParsedOperation,
  path: string,
): JsonObject {
  const { parameters, bodyType } = request
  const { responses: _, 'x-a2a': __, ...operation } = op
  const sent: Operation = { ...operation, parameters }
  const bodyOf = (type: string) => {
    const known = operation.requestBody?.content?.[type]
    return { content: { [type]: known ?? { schema: { type: 'object' } } } }
  }
  // The responses may have been all that told it.
  if (protocol === 'sse') sent['x-protocol'] = protocol
  if (protocol === 'a2a') {
    sent['x-protocol'] = headers.Accept === 'text/event-stream' ? 'sse' : 'http'
    sent.requestBody = bodyOf('application/json')
  }
  if (isFormType(bodyType)) sent.requestBody = bodyOf(bodyType)
  if (protocol === 'graphql') {
    const known = isRecord(operation['x-graphql']) ? operation['x-graphql'] : {}
    sent['x-graphql'] = { ...known, endpoint: url, ...JSON.parse(String(payload)) }
  }
  const pathItem = {}
  setOperation(pathItem, method, sent)
  return { openapi: '3.2.0', info: doc.info, paths: { [path]: pathItem } }
}
