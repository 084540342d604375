/*
 * Takes a request from what was typed to the road it travels on. It is checked, made ready,
 * prepared and given the home of its credentials, in that order, since each step builds on the one
 * before. Then one of four roads is chosen: gRPC for an agent, a session or a single request
 * through the host, or the browser itself. Only the session roads give back a connection;
 * undefined means that the request is over or no longer current.
 */
import { isCookie } from '../../../request/model/auth/auth-fields'
import { requestError } from '../../../request/model/request-error'
import { checkRequest } from '../../../request/model/sending/check-request'
import { checkSecrets } from '../../../request/model/sending/check-secrets'
import { prepareRequest } from '../../../request/model/sending/prepare-request'
import { isSessionProtocol } from '../../../request/model/sending/request-context'
import { callAgentOverGrpc } from './a2a-grpc'
import { sendInBrowser } from './browser-request'
import { connectInBrowser } from './browser-socket'
import type { Connection } from './connection'
import { homeOfRequest, letPass } from './credentials'
import { sendThroughHost } from './host-request'
import { connectThroughHost } from './host-session'
import { hostServices, type RequestSource, readyToSend, requestContext } from './request-context'
import type { Sending } from './sending'

interface Start extends RequestSource, Pick<Sending, 'store' | 'events' | 'reply' | 'run' | 'isCurrent'> {
  isAsItIs: boolean
}

/** Sends the request on the road that its protocol has here. Answers the connection where it opened one. */
export async function startRequest(start: Start): Promise<Connection | undefined> {
  const { store, events, reply, run, isCurrent, protocol, parsed } = start
  const typed = { ...requestContext(start), isAsItIs: start.isAsItIs }
  // Both checks throw, and they come before the first wait, so a request that cannot be sent fails
  // before anything is made ready.
  checkRequest(typed)
  checkSecrets(typed)
  const context = await readyToSend(typed, store, isCurrent)
  if (!context) return undefined
  const { t } = context
  // The time may have run out while the request was made ready. Without this line it would still
  // be sent, after its limit.
  if (run.signal.aborted) throw requestError('timeout', t('responseError.titleTimeout'))
  const request = prepareRequest(context)
  const home = await homeOfRequest(start, context, request.headers)
  if (!isCurrent()) return undefined
  const sending: Sending = { store, events, reply, run, isCurrent, context, request, parsed: parsed(), home }

  // Asked before the host is looked for, so an agent with the GRPC binding never reaches the roads
  // below.
  if (protocol === 'a2a' && context.request.protocolConfig.binding === 'GRPC') {
    await callAgentOverGrpc(sending, window.a2aApi)
    return undefined
  }
  const host = hostServices()
  const connects = isSessionProtocol(protocol)
  if (host && connects) return connectThroughHost(sending, host.sessionApi)
  if (host) {
    await sendThroughHost(sending, host)
    return undefined
  }
  const { url, headers, payload } = request
  // Only the browser's road passes here; the roads above receive home within sending.
  await letPass({ url, text: typeof payload === 'string' ? payload : JSON.stringify(payload) }, headers, home)
  // Browser code may not set a Cookie header, so the request is refused with a reason instead of
  // going out without its cookies.
  if (Object.keys(request.cookies).length > 0 || isCookie(context.auth)) {
    throw requestError('desktop_required', t('debug.errors.customCookieDesktop'))
  } else if (connects) return connectInBrowser(sending)
  else await sendInBrowser(sending)
  return undefined
}
