import { tryJson } from '../base/try-json'
import {
  type FromWindow,
  type Heard,
  hostEnded,
  type Line,
  type ToWindow,
  unknownPage,
  type WithTickets,
} from './line'
import { packed } from './long-text'
import { Unheard } from './unheard'

export interface LineEnds {
  /** Opens a socket to the host, which `heard` so many messages ago was first heard of; undefined before that. */
  connect(heard: number | undefined): WebSocket
  /** Whether it is our host that has said this, and no other program at its port. */
  isHost(proof: string): boolean
  /** The host has said that it ends, or somebody else answers in its place. */
  onEnded(): void
  /** Gets the texts that wait under these tickets. */
  fetchTexts(tickets: readonly string[]): Promise<string[]>
  /** The host has ended since, and what it held for this page with it. */
  onLost(): void
}

/** A break that nobody notices needs no words. */
const unnoticedMs = 1000
const pausesMs = [100, 300, 500, 1000, 2000, 5000]
/** An attempt over a network that swallows everything would wait for minutes. */
const connectsWithinMs = 20_000
/** Whether the line still carries anything is asked this often. */
const beatMs = 10_000
/** So much may come unconfirmed before the host is told. */
const confirmMs = 500

/**
 * The line over WebSockets. One that breaks is replaced, and both ends say again what the other has not heard: whoever
 * has asked something only waits longer.
 */
export function lineOver({ connect, isHost, fetchTexts, onEnded, onLost }: LineEnds): Line {
  const waiting = new Map<
    number,
    { resolve(answer: unknown): void; reject(error: Error): void; channel: string }
  >()
  const listeners = new Map<string, Set<(payload: unknown) => void>>()
  const unheard = new Unheard<string | Blob>()
  let last = 0

  let socket: WebSocket
  /** The host has said what it has heard, so it may hear more. */
  let isOpen = false
  let isKnown = false
  let isDown = false
  let attempts = 0
  let unanswered = 0
  let buffered = 0
  /** Messages of the host that have come, and those of them that are taken in with their texts. */
  let arrived = 0
  let taken = 0

  const send = (message: FromWindow) => {
    const data = packed(message)
    unheard.add(data)
    if (isOpen) socket.send(data)
  }

  const emit = (event: string, payload: unknown) => {
    // A listener may end its subscription, or another's, while it runs.
    for (const callback of [...(listeners.get(event) ?? [])]) callback(payload)
  }
  const tell = (down: boolean) => {
    if (isDown === down) return
    isDown = down
    emit('line:changed', down)
  }

  let noticed: ReturnType<typeof setTimeout> | undefined
  function open() {
    const mine = connect(isKnown ? taken : undefined)
    socket = mine
    let next = taken
    const tooLong = setTimeout(() => broken(), connectsWithinMs)
    let isBroken = false
    /** Also called for a socket that only seems to be open: its own end may be minutes away. */
    const broken = () => {
      if (isBroken) return
      isBroken = true
      clearTimeout(tooLong)
      isOpen = false
      mine.close()
      noticed ??= setTimeout(() => tell(true), unnoticedMs)
      setTimeout(open, pausesMs[Math.min(attempts++, pausesMs.length - 1)])
    }
    breakOff = broken
    mine.addEventListener('close', ({ code }) => {
      if (code === hostEnded) onEnded()
      if (code !== unknownPage || isBroken) return broken()
      isBroken = true
      onLost()
    })
    mine.addEventListener('message', ({ data }) => {
      if (isBroken) return
      unanswered = 0
      const message = tryJson(data as string) as ToWindow | WithTickets | Heard | undefined
      // What a proxy has spoilt on its way comes once more, over another socket.
      if (!message) return broken()
      if ('heard' in message) {
        if (!isOpen && !isHost(message.proof ?? '')) {
          onEnded()
          return broken()
        }
        unheard.confirm(message.heard)
        if (isOpen) return
        clearTimeout(tooLong)
        clearTimeout(noticed)
        noticed = undefined
        attempts = 0
        isOpen = isKnown = true
        for (const unsaid of unheard.messages) mine.send(unsaid)
        tell(false)
        return
      }
      // Said again, since the host could not know that it had come.
      if (next++ < arrived) return
      arrived++
      take(message)
    })
  }

  /** In the order of their sending: a message waits while the texts of an earlier one are fetched. */
  let heard = Promise.resolve()
  const take = (message: ToWindow | WithTickets) => {
    heard = heard
      .then(() => ('tickets' in message ? withTexts(message, fetchTexts) : message))
      .then(hear)
      .catch(reportError)
      .then(() => {
        taken++
        if (!isConfirming) setTimeout(confirm, confirmMs)
        isConfirming = true
      })
  }
  let isConfirming = false
  const confirm = () => {
    isConfirming = false
    if (isOpen) socket.send(JSON.stringify({ heard: taken } satisfies Heard))
  }
  const hear = (message: ToWindow) => {
    if ('event' in message) return emit(message.event, message.payload)
    const request = waiting.get(message.id)
    waiting.delete(message.id)
    if (!request) return
    if ('failure' in message) {
      request.reject(new Error(`Error invoking remote method '${request.channel}': ${message.failure}`))
    } else request.resolve(message.answer)
  }

  let breakOff = () => {}
  setInterval(() => {
    if (!isOpen) return
    // Who sends much hears late.
    const isSending = socket.bufferedAmount !== buffered
    buffered = socket.bufferedAmount
    if (unanswered >= 2 && !isSending) return breakOff()
    unanswered++
    confirm()
  }, beatMs)
  open()

  return {
    request: (channel, payload) =>
      new Promise((resolve, reject) => {
        const id = ++last
        waiting.set(id, { resolve, reject, channel })
        send({ id, channel, payload })
      }),
    notify: (channel, payload) => send({ notice: channel, payload }),
    listen(channel, callback) {
      const own = (payload: unknown) => callback(payload)
      const group = listeners.get(channel) ?? new Set()
      listeners.set(channel, group.add(own))
      return () => {
        group.delete(own)
      }
    },
    isDown: () => isDown,
  }
}

async function withTexts(
  { tickets, message }: WithTickets,
  fetchTexts: LineEnds['fetchTexts'],
): Promise<ToWindow> {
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
