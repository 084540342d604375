import { base64 } from '../../../base/base64'
import { requestError } from '../../../request/model/request-error'
import { selectedMessageGroup } from '../../../request/model/sending/message-groups'
import type { Connection } from './connection'
import { reportRunError } from './console'
import type { Sending } from './sending'

/** Of a binary message, what is shown. */
const longestPreview = 64 * 1024

/** Opens a WebSocket from the page itself. Answers nothing when nobody waits for it any more. */
export async function connectInBrowser(sending: Sending): Promise<Connection | undefined> {
  const { run, store, events, reply, context, request, isCurrent } = sending
  const { t } = context
  if (Object.keys(request.headers).length > 0) {
    throw requestError('desktop_required', t('debug.errors.wsHeadersDesktop'))
  }
  if (!/^wss?:/.test(request.url)) throw requestError('invalid_request', t('debug.errors.useWsUrl'))
  const { subprotocols } = context.request.protocolConfig
  const socket = new WebSocket(request.url, Array.isArray(subprotocols) ? subprotocols.map(String) : [])
  socket.binaryType = 'arraybuffer'
  run.onEnd(() => {
    socket.onmessage = socket.onerror = socket.onclose = null
    socket.close()
  })
  await opened(socket, sending)
  if (!isCurrent()) return undefined
  run.liftLimit()

  socket.onmessage = ({ data }: MessageEvent<string | ArrayBuffer>) => {
    if (typeof data === 'string') {
      reply.take(data)
      events.push({ data })
    } else {
      const shown = new Uint8Array(data.slice(0, longestPreview))
      reply.take({ base64: base64(shown) })
      events.push({ data: { bytes: data.byteLength, text: new TextDecoder().decode(shown) } })
    }
  }
  socket.onerror = () => reportRunError(store, t('debug.errors.wsConnection'), 'network_error')
  socket.onclose = ({ code }) => {
    reply.forget()
    store.setState({ connected: false, state: `Closed · ${code}` })
  }
  store.setState({ connected: true, running: false, state: 'Connected' })
  return {
    send: async (message) => {
      // A socket that is closing swallows what it is given.
      if (socket.readyState !== WebSocket.OPEN) throw new Error(t('debug.errors.connectFirst'))
      socket.send(message as string | Uint8Array<ArrayBuffer>)
      // As typed: what variables stand for may be a secret.
      events.push({ direction: 'out', data: selectedMessageGroup(store.getState())?.body ?? '' })
    },
  }
}

function opened(socket: WebSocket, { run, context }: Sending): Promise<void> {
  return new Promise((resolve, reject) => {
    const fail = (message: string) => reject(requestError('network_error', message))
    socket.onopen = () => resolve()
    socket.onerror = () => fail('WebSocket connection failed.')
    socket.onclose = () => fail('WebSocket closed before connecting.')
    run.signal.addEventListener('abort', () => {
      socket.close()
      reject(new Error(context.t('debug.errors.connectionCancelled')))
    })
  })
}
