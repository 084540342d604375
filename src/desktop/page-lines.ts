import { type RawData, WebSocket } from 'ws'
import { tryJson } from '../base/try-json'
import { type FromWindow, type Heard, hostEnded, unknownPage } from '../bridge/line'
import { Unheard } from '../bridge/unheard'
import type { Host } from '../host/host'
import { LongTexts } from './long-texts'

/** A laptop that was closed over night finds its page as it was. */
const returnsWithinMs = 24 * 3600_000
/** A page for which more has gathered starts anew. */
const mostUnheard = 64 * 2 ** 20
/** With these a browser says that the page was closed or loaded anew. */
const farewells = [1000, 1001, 1005]

interface Newcomer {
  /** The name that the page has given itself. */
  page: string
  /** Where the user's browser has found it, when that is no window of ours. */
  address?: string
  /** Tells the page that it has found its host. */
  proof: string
  /** How many messages have reached it; undefined when it begins. */
  heard?: number
}

/** The lines of all open pages. Each outlives its sockets: one that breaks is replaced, and nothing said is lost. */
export class PageLines {
  readonly #host: Host
  readonly #returnsWithinMs: number
  readonly #lines = new Map<string, PageLine>()

  /** @param mayReturn whether a page can live on without its socket: our own window's can't */
  constructor(host: Host, mayReturn: boolean) {
    this.#host = host
    this.#returnsWithinMs = mayReturn ? returnsWithinMs : 0
  }

  join(socket: WebSocket, { page, address, proof, heard }: Newcomer): void {
    let line = this.#lines.get(page)
    if (!line) {
      if (heard !== undefined) {
        socket.close(unknownPage)
        return
      }
      line = new PageLine(this.#host, address, this.#returnsWithinMs, () => this.#lines.delete(page))
      this.#lines.set(page, line)
    }
    line.join(socket, proof, heard ?? 0)
  }

  text(ticket: string): string | Buffer | undefined {
    for (const { texts } of this.#lines.values()) {
      const text = texts.get(ticket)
      if (text !== undefined) return text
    }
    return undefined
  }

  /** The program ends, and says so to whoever still listens. */
  close(): void {
    for (const line of this.#lines.values()) line.close(hostEnded)
  }
}

class PageLine {
  readonly texts = new LongTexts()
  readonly #connection: ReturnType<Host['connect']>
  readonly #returnsWithinMs: number
  readonly #onEnd: () => void
  readonly #unheard = new Unheard<string>()
  #unheardLength = 0
  #heard = 0
  #socket: WebSocket | undefined
  #leaving: NodeJS.Timeout | undefined

  constructor(host: Host, address: string | undefined, returnsWithinMs: number, onEnd: () => void) {
    this.#returnsWithinMs = returnsWithinMs
    this.#connection = host.connect((message) => this.#say(this.texts.pack(message)), address)
    this.#onEnd = onEnd
    this.#connection.gone.addEventListener('abort', () => this.#left())
  }

  join(socket: WebSocket, proof: string, heard: number): void {
    // The old one may only seem to be open.
    const old = this.#socket
    this.#socket = socket
    old?.terminate()
    clearTimeout(this.#leaving)
    this.#connection.isAway = false
    socket.on('message', (data) => this.#receive(data))
    socket.on('close', (code) => {
      if (this.#socket === socket) this.#lose(farewells.includes(code))
    })
    socket.on('error', () => socket.terminate())
    this.#confirm(heard)
    this.#sayHeard(proof)
    for (const message of this.#unheard.messages) socket.send(message)
  }

  #lose(isFarewell: boolean): void {
    this.#socket = undefined
    if (isFarewell || this.#returnsWithinMs === 0) this.#connection.leave()
    if (this.#connection.gone.aborted) {
      this.#onEnd()
      return
    }
    this.#connection.isAway = true
    this.#leaving = setTimeout(() => this.#connection.leave(), this.#returnsWithinMs).unref()
  }

  /** Hears a page that stays out, for as long as it speaks: its last words may still come. */
  #left(): void {
    clearTimeout(this.#leaving)
    if (!this.#socket) this.#onEnd()
  }

  /** A line that swallows everything would never let the program end. */
  close(code: number): void {
    const socket = this.#socket
    socket?.close(code)
    setTimeout(() => socket?.terminate(), 1000)
  }

  #say(message: string): void {
    this.#unheard.add(message)
    if (this.#socket?.readyState === WebSocket.OPEN) {
      this.#socket.send(message)
      return
    }
    this.#unheardLength += message.length
    if (this.#unheardLength > mostUnheard) this.#connection.leave()
  }

  #sayHeard(proof?: string): void {
    this.#socket?.send(JSON.stringify({ heard: this.#heard, proof } satisfies Heard))
  }

  #confirm(heard: number): void {
    this.#unheard.confirm(heard)
    this.#unheardLength = 0
    this.texts.confirm(heard)
  }

  // Async, because an error thrown here would leave the line deaf to whatever comes after.
  async #receive(data: RawData): Promise<void> {
    const message = tryJson(String(data)) as FromWindow | Heard | undefined
    // What a proxy has spoilt on its way comes once more, over another socket.
    if (!message) return this.#socket?.terminate()
    if (!('heard' in message)) {
      this.#heard++
      return this.#connection.receive(message)
    }
    this.#confirm(message.heard)
    this.#sayHeard()
  }
}
