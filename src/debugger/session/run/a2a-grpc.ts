import { newId } from '../../../base/id'
import { textOf } from '../../../base/record'
import type { Services } from '../../../bridge/services'
import { settingsService } from '../../../platform/settings/settings-service'
import { isA2aStreaming } from '../model/prepare-a2a'
import type { Sending } from './sending'

/** Calls an agent over gRPC. Fails before anything is sent for what this road can't carry. */
export async function callAgentOverGrpc(
  sending: Sending,
  a2aApi: Services['a2aApi'] | undefined,
): Promise<void> {
  if (!a2aApi) throw new Error('A2A gRPC requires the current Korrindal desktop application.')
  assertPlain(sending)
  const { run, store, events, context, request, isCurrent } = sending
  const { settings, protocolConfig } = context.request
  const callId = newId()
  let count = 0
  const unsubscribe = a2aApi.onEvent((event) => {
    if (event.callId === callId) events.push({ id: `${callId}:${count++}`, data: event.data })
  })
  run.onEnd(unsubscribe)
  run.signal.addEventListener('abort', () => void a2aApi.cancel(callId).catch(() => {}))

  const started = performance.now()
  const answer = await a2aApi.send({
    callId,
    endpoint: request.url,
    method: textOf(protocolConfig.method),
    params: JSON.parse(String(request.payload)),
    headers: request.headers,
    timeoutMs: isA2aStreaming(context.request) ? settings.maxStreamMs : settings.timeoutMs,
    maxResponseSize: settings.maxResponseSize,
    maxEvents: settings.maxEvents,
  })
  if (!isCurrent()) return
  if (!answer.success) throw new Error(answer.error || 'A2A gRPC request failed.')
  store.setState({
    result: {
      headers: {},
      body: JSON.stringify(answer.result, null, 2),
      durationMs: Math.round(performance.now() - started),
    },
    state: 'Complete',
  })
}

function assertPlain({ context, request }: Sending): void {
  const { scripts } = context.request
  if (Object.keys(request.cookies).length > 0 || Object.keys(request.query).length > 0) {
    throw new Error('gRPC accepts metadata, not cookies or URL query parameters.')
  }
  if (scripts.before.trim() || scripts.after.trim()) {
    throw new Error('A2A gRPC does not execute HTTP scripts. Clear them before sending.')
  }
  const { proxy, tls } = settingsService.buildTransport()
  if (proxy.mode !== 'off') throw new Error('A2A gRPC does not support HTTP proxy settings.')
  const { strictSSL, ...others } = tls
  const isCustom = Object.values(others).some((value) => (Array.isArray(value) ? value.length > 0 : value))
  if (!strictSSL || isCustom) {
    throw new Error('Custom TLS settings are not supported by A2A gRPC. Use system certificate trust.')
  }
}
