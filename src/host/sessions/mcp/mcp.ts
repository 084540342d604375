import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js'
import type { JSONRPCMessage } from '@modelcontextprotocol/sdk/types.js'
import { releaseLargeIntegers } from '../../../base/large-integers'
import { isRecord } from '../../../base/record'
import type { McpOpenOptions } from '../../../bridge/services/session'
import type { Routed } from '../../../request/model/transport-options'
import { RpcRefusal, type Session } from '../session'
import type { SessionLog } from '../session-log'
import { connectMcp, httpTransport } from './connect-mcp'
import { permit } from './stdio-policy'
import { StdioTransport } from './stdio-transport'

/** The bridge gives a message 35 minutes. */
const longestAnswer = 34 * 60_000

/** `folder` holds the policy for local programs. */
export async function openMcp(
  options: Routed<McpOpenOptions>,
  log: SessionLog,
  closed: AbortSignal,
  folder: string,
): Promise<Session> {
  const { maxResponseSize, timeoutMs } = options
  const transport =
    options.transport === 'stdio'
      ? new StdioTransport({ ...(await permit(options, folder)), maxMessageSize: maxResponseSize })
      : await httpTransport({ ...options, holdsIntegers: true })
  const whyItEnded = () =>
    transport instanceof StdioTransport ? transport.lastWords : 'The connection was closed.'
  const client = await connectMcp(transport, closed).catch((error) => {
    // "Connection closed" says less than the program itself.
    throw transport instanceof StdioTransport && transport.hasEnded ? new Error(transport.lastWords) : error
  })
  const conversation = converse(transport, log, Math.min(timeoutMs || longestAnswer, longestAnswer))
  client.onclose = () => {
    conversation.end(new Error(whyItEnded()))
    log.add('meta', 'error', whyItEnded(), { state: 'error' })
  }
  return { send: conversation.send }
}

/** With integers that no number can hold, a message is told as its text. */
function asSaid(message: object): unknown {
  const json = JSON.stringify(message)
  const exact = releaseLargeIntegers(json)
  return exact === json ? message : exact
}

/** Speaks over a transport that has shaken hands, and logs what both sides say. */
function converse(transport: Transport, log: SessionLog, patienceMs: number) {
  const waiting = new Map<number, { resolve(result: unknown): void; reject(error: Error): void }>()
  /** The library answers these by itself. In the log they would bury what the user waits for. */
  const pings = new Set<unknown>()
  // The handshake had the first number.
  let lastId = 0

  const receive = transport.onmessage!
  const send = transport.send.bind(transport)
  transport.onmessage = (message: JSONRPCMessage) => {
    const isPing = 'method' in message && message.method === 'ping'
    if (isPing && 'id' in message) pings.add(message.id)
    else log.add('in', 'message', asSaid(message))
    if ('method' in message) return receive(message)
    const request = waiting.get(Number(message.id))
    waiting.delete(Number(message.id))
    if ('error' in message) request?.reject(new RpcRefusal(message.error.code, message.error.message))
    else request?.resolve(asSaid(message.result))
  }
  transport.send = (message, options) => {
    const answersPing = !('method' in message) && pings.delete(message.id)
    if (!answersPing) log.add('out', 'message', asSaid(message))
    return send(message, options)
  }

  return {
    /** The message may come with an envelope of its own; only method and parameters count. */
    async send(message: unknown): Promise<unknown> {
      if (!isRecord(message) || typeof message.method !== 'string')
        throw new Error('An MCP message needs a "method".')
      const { method } = message
      const params = isRecord(message.params) ? message.params : undefined
      if (method.startsWith('notifications/')) return transport.send({ jsonrpc: '2.0', method, params })
      const id = ++lastId
      const answer = new Promise((resolve, reject) => waiting.set(id, { resolve, reject }))
      const patience = setTimeout(() => {
        waiting.get(id)?.reject(new Error(`The server has not answered within ${patienceMs} ms (ETIMEDOUT).`))
        const reason = 'The client no longer waits.'
        void transport
          .send({ jsonrpc: '2.0', method: 'notifications/cancelled', params: { requestId: id, reason } })
          .catch(() => {})
      }, patienceMs)
      try {
        await Promise.all([transport.send({ jsonrpc: '2.0', id, method, params }), answer])
        return await answer
      } finally {
        clearTimeout(patience)
        waiting.delete(id)
      }
    },
    end(reason: Error) {
      for (const { reject } of waiting.values()) reject(reason)
    },
  }
}
