import type { Services } from '../../../bridge/services'
import { type RequestErrorKind, requestError } from '../../../request/model/request-error'
import { parseMessage } from '../../../request/model/sending/parse-message'
import { sessionOrder } from '../../../request/model/sending/session-order'
import type { Connection } from './connection'
import { type HostLink, linkToHost } from './host-link'
import type { Sending } from './sending'

type SessionApi = Services['sessionApi']

/** Connects through the host. Answers nothing when the connection has ended by then, or nobody waits for it. */
export async function connectThroughHost(
  sending: Sending,
  sessionApi: SessionApi,
): Promise<Connection | undefined> {
  const { run, store, context, request, isCurrent } = sending
  const { protocol, t } = context
  if (Object.keys(request.cookies).length > 0) {
    throw requestError('invalid_request', t('debug.errors.cookieHttpOnly'))
  }
  const link = linkToHost(sending, sessionApi)
  const answer = await sessionApi.open({
    ...sessionOrder(request, context),
    sessionId: link.id,
    home: sending.home,
  })
  if (run.signal.aborted) {
    // The host was told to close it before there was anything to close.
    if (answer.success) await sessionApi.close(answer.sessionId).catch(() => {})
    if (!isCurrent()) return undefined
    throw new Error('Connection timed out.')
  }
  if (!answer.success) throw failureOf(answer, t('debug.errors.connectionFailed'))
  run.liftLimit()
  store.setState({ warnings: answer.warnings ?? [] })
  if (protocol === 'grpc' && answer.methodKind) {
    const callKind = answer.methodKind
    store.getState().setProtocolConfig((config) => ({ ...config, callKind }))
  }
  link.id = answer.sessionId
  const state = await sessionApi.getState(link.id)
  if (!isCurrent()) return undefined
  for (const event of state.events ?? answer.events ?? []) link.take(event)
  if (link.hasEnded) return undefined

  const connection = connectionOver(link, sending, sessionApi)
  store.setState({ connected: true, running: false, state: 'Connected' })
  if (protocol === 'grpc' && !isDuplex(store.getState().protocolConfig.callKind)) {
    const message = parseMessage(String(request.payload ?? ''), 'grpc', t)
    await connection.send(message, t('debug.errors.invocationFailed'))
  }
  return connection
}

export const isDuplex = (callKind: string): boolean => /client|bidi/.test(callKind)

function connectionOver(link: HostLink, { context }: Sending, sessionApi: SessionApi): Connection {
  const { t } = context
  return {
    async send(message, problem = t('debug.errors.sendFailed')) {
      const answer = await sessionApi.send(link.id, message)
      // The server has answered, if only to refuse: the answer stands among the messages.
      if (answer.success || answer.code === 'MCP_RPC_ERROR') return
      throw failureOf(answer, problem)
    },
    async finish() {
      const answer = await sessionApi.finish(link.id)
      for (const event of answer.events ?? []) link.take(event)
      if (!answer.success) {
        throw requestError('network_error', answer.error || t('debug.errors.couldNotFinish'))
      }
    },
  }
}

const kinds: Record<string, RequestErrorKind> = {
  INVALID_MESSAGE: 'invalid_request',
  CREDENTIALS_KEPT: 'credentials_kept',
}

const failureOf = ({ code = '', error }: { code?: string; error?: string }, problem: string): Error =>
  requestError(kinds[code] ?? 'network_error', error || problem)
