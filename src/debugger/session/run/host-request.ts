import { isRecord, type JsonObject } from '../../../base/record'
import type { Services } from '../../../bridge/services'
import type {
  ProtocolSendAnswer,
  ProtocolSendOptions,
  ProtocolSendResult,
} from '../../../bridge/services/protocol'
import { useVariablesStore } from '../../../documents/variables/variables-store'
import type { Operation } from '../../../openapi/document'
import { setOperation } from '../../../openapi/path-item'
import { settingsService } from '../../../platform/settings/settings-service'
import { isFormType } from '../../../request/model/form-rows'
import { requestError } from '../../../request/model/request-error'
import { scopeValues } from '../../../request/model/variables'
import { formPairs } from '../model/form-pairs'
import { queryOf } from '../model/request-address'
import { isResolvedByHost, type RequestContext } from '../model/request-context'
import { printScriptOutput } from './console'
import { linkToHost } from './host-link'
import type { Sending } from './sending'

/** Sends one request through the host, which runs its scripts, signs it and waits for the whole answer. */
export async function sendThroughHost(
  sending: Sending,
  { protocolApi, sessionApi }: Pick<Services, 'protocolApi' | 'sessionApi'>,
): Promise<void> {
  const { run, store, context, isCurrent } = sending
  const link = linkToHost(sending, sessionApi)
  const answer = await protocolApi.send(sendOptions(sending, link.id))
  if (!isCurrent()) return
  if (run.signal.aborted) throw requestError('timeout', context.t('responseError.titleTimeout'))
  const { response, scripts } = resultOf(answer, context)

  for (const event of answer.events ?? []) link.take(event)
  printScriptOutput(store, scripts?.console)
  if (scripts) {
    useVariablesStore.getState().applyScriptScopes(scripts, context.variables, context.request.serverId)
  }
  store.setState({
    warnings: answer.warnings ?? [],
    scriptReport: scripts ?? null,
    result: response,
    state: scripts?.passed === false ? 'Failed' : 'Complete',
  })
}

function sendOptions(sending: Sending, sessionId: string): ProtocolSendOptions {
  const { context, request } = sending
  const { variables, auth, baseUrl } = context
  const { settings, scripts, bodyType } = context.request
  const { url: address, method, headers, cookies, payload } = request
  const url = new URL(address)
  const target = { path: url.pathname, method }
  const isOpen = isResolvedByHost(context)
  return {
    spec: oneOperation(sending, target),
    target,
    scripts,
    // What is filled in already may hold braces that mean nothing.
    ...(isOpen && {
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
      query: { ...queryOf(url), ...request.query },
      body: Array.isArray(payload) ? formPairs(payload, bodyType) : payload,
    },
    sessionId,
    timeoutMs: settings.timeoutMs,
    maxStreamMs: settings.maxStreamMs,
    maxEvents: settings.maxEvents,
    maxResponseSize: settings.maxResponseSize,
    ...(isOpen && auth.type !== 'none' && { auth }),
    runner: settingsService.buildRunner(settings),
    transport: settingsService.buildTransport(),
  }
}

/** A document that describes this request alone. The rest of the user's may be megabytes long. */
function oneOperation(
  { context, request, parsed }: Sending,
  { path, method }: ProtocolSendOptions['target'],
): JsonObject {
  const { protocol } = context
  const { parameters, bodyType } = context.request
  const { responses: _, 'x-a2a': __, ...operation } = parsed.op
  const sent: Operation = { ...operation, parameters }
  const bodyOf = (type: string) => {
    const known = operation.requestBody?.content?.[type]
    return { content: { [type]: known ?? { schema: { type: 'object' } } } }
  }
  if (protocol === 'a2a') {
    sent['x-protocol'] = request.headers.Accept === 'text/event-stream' ? 'sse' : 'http'
    sent.requestBody = bodyOf('application/json')
  }
  if (isFormType(bodyType)) sent.requestBody = bodyOf(bodyType)
  if (protocol === 'graphql') {
    const known = isRecord(operation['x-graphql']) ? operation['x-graphql'] : {}
    sent['x-graphql'] = { ...known, endpoint: request.url, ...JSON.parse(String(request.payload)) }
  }
  const pathItem = {}
  setOperation(pathItem, method, sent)
  return { openapi: '3.2.0', info: parsed.doc.info, paths: { [path]: pathItem } }
}

/** What the host got, or its failure as an exception. */
function resultOf(answer: ProtocolSendAnswer, { t, request }: RequestContext): ProtocolSendResult['result'] {
  if (answer.success) return answer.result
  const { code, message } = answer.result.error
  switch (code) {
    case 'OAUTH_TOKEN_REQUIRED':
      throw requestError('invalid_request', t('auth.oauth2.tokenRequired'))
    case 'AUTH_CONFIGURATION':
      throw requestError('invalid_request', `${t('debug.errors.authConfiguration')}\n${message}`)
    case 'maxResponseSize': {
      const bytes = request.settings.maxResponseSize
      throw requestError('response_size', t('debug.errors.responseSizeLimit', { bytes }))
    }
  }
  // Its kind is told from its words.
  throw new Error(message || t('debug.errors.requestFailed'))
}
