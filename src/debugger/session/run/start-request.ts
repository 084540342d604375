import type { Services } from '../../../bridge/services'
import { useVariablesStore } from '../../../documents/variables/variables-store'
import { i18n } from '../../../locales/i18n'
import type { Protocol } from '../../../openapi/operation-protocol'
import { requestError } from '../../../request/model/request-error'
import { variablesForServer } from '../../../request/model/variables'
import type { ParsedOperation } from '../debug-session'
import { checkRequest } from '../model/check-request'
import { selectedMessageGroup } from '../model/message-groups'
import { prepareRequest } from '../model/prepare-request'
import { isLocalProcess, isSessionProtocol, type RequestContext } from '../model/request-context'
import { callAgentOverGrpc } from './a2a-grpc'
import { sendInBrowser } from './browser-request'
import { connectInBrowser } from './browser-socket'
import type { Connection } from './connection'
import { sendThroughHost } from './host-request'
import { connectThroughHost } from './host-session'
import { refreshExpiringOAuth2Token } from './refresh-token'
import type { Run } from './run'
import type { Sender, Sending } from './sender'

export interface Start extends Sender {
  protocol: Protocol
  parsed: ParsedOperation
  baseUrl: string
  run: Run
  isCurrent: () => boolean
}

/** Sends the request on the road that its protocol has here. Answers the connection where it opened one. */
export async function startRequest(start: Start): Promise<Connection | undefined> {
  const { store, protocol, run, isCurrent } = start
  const host = hostServices()
  const context = contextOf(start, host !== undefined)
  const { t, request } = context
  checkRequest(context)
  if (!isLocalProcess(context)) {
    const auth = await refreshExpiringOAuth2Token(request.auth, context.variables, window.oauth2Api, t)
    if (!isCurrent()) return undefined
    if (run.signal.aborted) throw requestError('timeout', t('responseError.titleTimeout'))
    if (auth !== request.auth) store.getState().setAuth(auth)
    context.auth = auth
  }
  const sending: Sending = { ...start, context, request: prepareRequest(context) }
  if (protocol === 'a2a' && request.protocolConfig.binding === 'GRPC') {
    await callAgentOverGrpc(sending, window.a2aApi)
    return undefined
  }
  const connects = isSessionProtocol(protocol)
  if (host && connects) return connectThroughHost(sending, host.sessionApi)
  if (host) await sendThroughHost(sending, host)
  else if (Object.keys(sending.request.cookies).length > 0) {
    throw requestError('desktop_required', t('debug.errors.customCookieDesktop'))
  } else if (connects) return connectInBrowser(sending)
  else await sendInBrowser(sending)
  return undefined
}

function hostServices(): Pick<Services, 'protocolApi' | 'sessionApi'> | undefined {
  const { protocolApi, sessionApi } = window
  return protocolApi && sessionApi && { protocolApi, sessionApi }
}

function contextOf({ store, protocol, parsed, baseUrl }: Start, onDesktop: boolean): RequestContext {
  const state = store.getState()
  // A gRPC call sends the message that is selected.
  const body = protocol === 'grpc' ? (selectedMessageGroup(state)?.body ?? '') : state.body
  const { variables } = useVariablesStore.getState()
  return {
    request: { ...state, body },
    protocol,
    auth: state.auth,
    variables: variablesForServer(variables, state.serverId),
    baseUrl: baseUrl || String(parsed.doc.servers?.[0]?.url ?? ''),
    onDesktop,
    t: i18n.t,
  }
}
