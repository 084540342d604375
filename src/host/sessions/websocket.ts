import type { IncomingMessage, RequestOptions } from 'node:http'
import type { ConnectionOptions } from 'node:tls'
import { type RawData, WebSocket } from 'ws'
import { isRecord } from '../../base/record'
import type { Base64Data, WebSocketOpenOptions } from '../../bridge/services/session'
import { onAbort } from '../abort-signals'
import { chooseProxy } from '../network/choose-proxy'
import { openLine } from '../network/open-line'
import { secureOptions } from '../network/secure-options'
import { type Transport, transportFrom } from '../network/transport'
import type { OpenSession } from './session'

/** How long a server may take to say goodbye. */
const farewellMs = 1000

export const openWebSocket: OpenSession<WebSocketOpenOptions> = async (options, log, closed) => {
  const { url, subprotocols = [], headers, maxResponseSize } = options
  // The library would also open ws+unix:, a service of this machine.
  if (!/^(?:ws|http)s?:$/.test(new URL(url).protocol))
    throw new Error(`"${url}" is no address of a WebSocket.`)
  const socket = new WebSocket(url, subprotocols, {
    headers,
    maxPayload: maxResponseSize,
    ...(await wayTo(new URL(url.replace(/^ws/i, 'http')), transportFrom(options.network))),
  })
  onAbort(closed, () => {
    if (socket.readyState === WebSocket.CONNECTING) return socket.terminate()
    socket.close(1000)
    setTimeout(() => socket.terminate(), farewellMs).unref()
  })

  await new Promise<void>((resolve, reject) => {
    let problem: Error | undefined
    socket.on('error', (error) => {
      problem = error
      reject(error)
    })
    // What the server says instead of shaking hands is the reason that its user looks for.
    socket.once('unexpected-response', async (_, response) => {
      const { statusCode = 0, statusMessage } = response
      const said = await textOf(response).catch(() => '')
      reject(new Error(`Unexpected server response: ${statusCode} ${statusMessage}${said && `\n${said}`}`))
      socket.terminate()
    })
    // A connection that never stood has no events: its failure is the answer to opening it.
    socket.once('open', () => {
      log.add('meta', 'open')
      socket.on('close', (code, reason) => {
        if (problem) log.add('meta', 'error', problem.message)
        log.add('meta', 'close', `${code} ${reason}`.trim(), { state: problem ? 'error' : 'closed' })
      })
      resolve()
    })
    socket.on('message', (data, isBinary) => {
      const bytes = asBuffer(data)
      if (isBinary) log.add('in', 'binary', { base64: bytes.toString('base64') } satisfies Base64Data)
      else log.add('in', 'text', bytes.toString('utf8'))
    })
  })

  return {
    send: (message) =>
      new Promise<void>((resolve, reject) => {
        const data = payloadOf(message)
        if (socket.readyState === WebSocket.OPEN)
          log.add('out', typeof data === 'string' ? 'text' : 'binary', message)
        socket.send(data, (error) => (error ? reject(error) : resolve()))
      }),
  }
}

/** More than that is a page, and no reason. */
const longestReason = 1000

async function textOf(response: IncomingMessage): Promise<string> {
  let text = ''
  for await (const chunk of response.setEncoding('utf8')) {
    text += chunk
    if (text.length > longestReason) return `${text.slice(0, longestReason)}…`
  }
  return text.trim()
}

/** What the page sends is a text, or bytes in base 64. */
function payloadOf(message: unknown): string | Buffer {
  if (typeof message === 'string') return message
  if (isRecord(message) && typeof message.base64 === 'string') return Buffer.from(message.base64, 'base64')
  return JSON.stringify(message)
}

const asBuffer = (data: RawData): Buffer =>
  Array.isArray(data) ? Buffer.concat(data) : Buffer.from(data as ArrayBuffer)

/** Certificates and proxy, as the client takes them. */
async function wayTo(
  url: URL,
  transport: Transport,
): Promise<ConnectionOptions & Pick<RequestOptions, 'createConnection'>> {
  const proxy = await chooseProxy(url, transport.proxy)
  if (!proxy) return secureOptions(url, transport)
  return {
    createConnection: (_, connected) => {
      openLine(url, proxy, transport).then(
        (socket) => connected(null, socket),
        (error) => connected(error, undefined as never),
      )
      return undefined
    },
  }
}
