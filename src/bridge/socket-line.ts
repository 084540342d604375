import type { FromWindow, Line, ToWindow, WithTickets } from './line'
import { packed } from './long-text'

type FetchTexts = (tickets: readonly string[]) => Promise<string[]>

/**
 * The line over a WebSocket. What is said before it opens waits; after it closed, requests fail at once.
 *
 * @param fetchTexts gets the texts that wait under these tickets
 */
export function lineOver(socket: WebSocket, fetchTexts: FetchTexts): Line {
  const waiting = new Map<
    number,
    { resolve(answer: unknown): void; reject(error: Error): void; channel: string }
  >()
  const listeners = new Map<string, Set<(payload: unknown) => void>>()
  const unsent: (string | Blob)[] = []
  let last = 0

  const send = (message: FromWindow) => {
    const data = packed(message)
    if (socket.readyState === WebSocket.CONNECTING) unsent.push(data)
    else socket.send(data)
  }

  socket.addEventListener('open', () => {
    for (const data of unsent.splice(0)) socket.send(data)
  })
  socket.addEventListener('close', () => {
    for (const { reject } of waiting.values())
      reject(new Error('Korrindal has stopped running. Start it again.'))
    waiting.clear()
  })
  /** In the order of their sending: a message waits while the texts of an earlier one are fetched. */
  let heard = Promise.resolve()
  socket.addEventListener('message', ({ data }) => {
    const message = JSON.parse(data as string) as ToWindow | WithTickets
    heard = heard
      .then(() => ('tickets' in message ? withTexts(message, fetchTexts) : message))
      .then(hear)
      .catch(reportError)
  })
  const hear = (message: ToWindow) => {
    if ('event' in message) {
      // A listener may end its subscription, or another's, while it runs.
      for (const callback of [...(listeners.get(message.event) ?? [])]) callback(message.payload)
      return
    }
    const request = waiting.get(message.id)
    waiting.delete(message.id)
    if (!request) return
    if ('failure' in message) {
      request.reject(new Error(`Error invoking remote method '${request.channel}': ${message.failure}`))
    } else request.resolve(message.answer)
  }

  return {
    request: (channel, payload) =>
      new Promise((resolve, reject) => {
        if (socket.readyState > WebSocket.OPEN) {
          reject(new Error('Korrindal has stopped running. Start it again.'))
          return
        }
        const id = ++last
        waiting.set(id, { resolve, reject, channel })
        send({ id, channel, payload })
      }),
    notify: (channel, payload) => {
      if (socket.readyState <= WebSocket.OPEN) send({ notice: channel, payload })
    },
    listen(channel, callback) {
      const own = (payload: unknown) => callback(payload)
      const group = listeners.get(channel) ?? new Set()
      listeners.set(channel, group.add(own))
      return () => {
        group.delete(own)
      }
    },
  }
}

async function withTexts({ tickets, message }: WithTickets, fetchTexts: FetchTexts): Promise<ToWindow> {
  try {
    const found = await fetchTexts(tickets)
    const texts = new Map<unknown, string>(tickets.map((ticket, index) => [ticket, found[index]!]))
    return JSON.parse(message, (_, value) => texts.get(value) ?? value)
  } catch (error) {
    const { id } = JSON.parse(message)
    // An event without its text is none: the ticket must not be taken for it.
    if (id === undefined) throw error
    return { id, failure: String(error) }
  }
}
