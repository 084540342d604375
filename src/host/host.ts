import { randomUUID } from 'node:crypto'
import { errorText } from '../base/error-text'
import type {
  EventChannel,
  Events,
  NoticeChannel,
  Notices,
  Payload,
  Reply,
  RequestChannel,
} from '../bridge/contract'
import type { FromWindow, ToWindow } from '../bridge/line'
import type { CredentialQuestion, Question } from '../bridge/services/shell'
import type { CredentialWish } from '../request/model/credentials/credential-home'
import { onAbort } from './abort-signals'
import type { Shell } from './shell'

/** The window that made a request. */
export interface Caller {
  /** Aborted when the page goes: closed, reloaded or crashed. What it had started ends with it. */
  readonly gone: AbortSignal
  /** Where the user's browser finds the page, when that is no window of ours. */
  readonly address?: string
  /** Its line is broken. What is sent waits until it comes back, if it does. */
  readonly isAway: boolean
  /** Ends what it had started; a page that is away begins anew when it comes back. */
  leave(): void
  send<C extends EventChannel>(channel: C, payload: Events[C]): void
}

type Handler = (ask: unknown, caller: Caller) => unknown
type Connection = Caller & { isAway: boolean; receive(message: FromWindow): Promise<void> }

/** Where the services meet the windows. Knows nothing of how a window is shown. */
export class Host {
  /** The user's data folder. */
  readonly folder: string
  readonly shell: Shell
  readonly #handlers = new Map<string, Handler>()
  readonly #notices = new Map<string, Set<(payload: unknown, caller: Caller) => void>>()
  readonly #windows = new Set<Connection>()
  readonly #endings: (() => unknown)[] = []
  readonly #secrets: (() => Promise<string[]>)[] = []
  readonly #running = new Set<Promise<void>>()
  /** Who waits for a browser that comes back to the address of its page, by the state that it brings. */
  readonly comingBack = new Map<string, { path: string; farewell?: string; arrive(address: string): void }>()
  readonly #questions = new Map<string, (paths: string[] | null) => void>()

  constructor(folder: string, shell: Shell) {
    this.folder = folder
    this.shell = shell
    this.handle('shell:answer', ({ id, paths }) => this.#questions.get(id)?.(paths))
  }

  get windows(): readonly Caller[] {
    return [...this.#windows]
  }

  /** A handler that throws rejects the page's request; a failure that the page may show is an answer. */
  handle<C extends RequestChannel>(
    channel: C,
    handler: (ask: Payload<C>, caller: Caller) => Reply<C> | Promise<Reply<C>>,
  ): void {
    if (this.#handlers.has(channel)) throw new Error(`Two services answer "${channel}".`)
    this.#handlers.set(channel, handler as Handler)
  }

  onNotice<C extends NoticeChannel>(
    channel: C,
    callback: (payload: Notices[C], caller: Caller) => void,
  ): () => void {
    const group = this.#notices.get(channel) ?? new Set()
    this.#notices.set(channel, group.add(callback as (payload: unknown, caller: Caller) => void))
    return () => group.delete(callback as (payload: unknown, caller: Caller) => void)
  }

  /** Sends an event to every window. */
  broadcast<C extends EventChannel>(channel: C, payload: Events[C]): void {
    for (const window of this.#windows) window.send(channel, payload)
  }

  /** Shows a question in the caller's window: the chosen paths, or null when the user cancelled or left. */
  ask(caller: Caller, question: Question): Promise<string[] | null> {
    return this.#ask(caller, question)
  }

  /** Whether the person at the caller's window lets credentials go where nobody has chosen them to. */
  async askForCredentials(caller: Caller, wish: CredentialWish): Promise<boolean> {
    return (await this.#ask(caller, { kind: 'credentials', wish })) !== null
  }

  #ask(caller: Caller, question: Question | Omit<CredentialQuestion, 'id'>): Promise<string[] | null> {
    const id = randomUUID()
    return new Promise<string[] | null>((resolve) => {
      const leave = () => resolve(null)
      this.#questions.set(id, resolve)
      caller.gone.addEventListener('abort', leave, { once: true })
      if (caller.gone.aborted) leave()
      else caller.send('shell:ask', { id, ...question })
    }).finally(() => this.#questions.delete(id))
  }

  /** What a service holds open, it ends here. Runs in reverse order of registration. */
  onShutdown(end: () => unknown): void {
    this.#endings.push(end)
  }

  /** Whatever keeps secrets of the user says how to read them: nothing that leaves may hold one. */
  keepsSecrets(read: () => Promise<string[]>): void {
    this.#secrets.push(read)
  }

  /** What can't be read has come into no text, either. */
  async secrets(): Promise<string[]> {
    const read = await Promise.allSettled(this.#secrets.map((each) => each()))
    return read.flatMap((each) => (each.status === 'fulfilled' ? each.value.filter(Boolean) : []))
  }

  /** Waits until what closing pages have sent is here, though not for ever: their lines end after it. */
  async hearOut(patienceMs = 5000): Promise<void> {
    const ended = [...this.#windows].map(({ gone }) => new Promise<void>((done) => onAbort(gone, done)))
    await atMost(patienceMs, Promise.all(ended))
  }

  /** Ends what the windows have under way, and waits for what must be finished, though not for ever. */
  async settle(patienceMs = 5000): Promise<void> {
    for (const window of [...this.#windows]) window.leave()
    await atMost(patienceMs, Promise.allSettled(this.#running))
  }

  async shutdown(): Promise<void> {
    for (const end of this.#endings.splice(0).reverse()) {
      try {
        await end()
      } catch (error) {
        console.error('[host] a service did not end cleanly:', errorText(error))
      }
    }
  }

  /** A page has opened its line. */
  connect(send: (message: ToWindow) => void, address?: string): Connection {
    const gone = new AbortController()
    const connection: Connection = {
      gone: gone.signal,
      isAway: false,
      address,
      send: (event, payload) => send({ event, payload }),
      receive: async (message: FromWindow) => {
        if ('notice' in message) {
          for (const callback of [...(this.#notices.get(message.notice) ?? [])])
            callback(message.payload, connection)
          return
        }
        const answering = this.#answer(message, connection, send)
        this.#running.add(answering)
        await answering
        this.#running.delete(answering)
      },
      leave: () => {
        this.#windows.delete(connection)
        gone.abort()
      },
    }
    this.#windows.add(connection)
    return connection
  }

  async #answer(
    { id, channel, payload }: Extract<FromWindow, { id: number }>,
    caller: Caller,
    send: (message: ToWindow) => void,
  ): Promise<void> {
    try {
      const handler = this.#handlers.get(channel)
      if (!handler) throw new Error(`No service answers "${channel}".`)
      send({ id, answer: await handler(payload, caller) })
    } catch (error) {
      send({ id, failure: String(error) })
    }
  }
}

async function atMost(ms: number, work: Promise<unknown>): Promise<void> {
  let timer: NodeJS.Timeout | undefined
  const patience = new Promise((resolve) => {
    timer = setTimeout(resolve, ms)
  })
  await Promise.race([work, patience])
  clearTimeout(timer)
}
