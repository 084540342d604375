import { type ChildProcess, fork } from 'node:child_process'
import { join } from 'node:path'
import type { ProtocolSendAnswer } from '../../bridge/services/protocol'
import type { SessionEvent } from '../../bridge/services/session'
import { onAbort } from '../abort-signals'
import type { FromEngine, ToEngine } from './engine/line'
import type { RequestOrder } from './engine/request-order'
import type { Grant } from './wish'

interface Run {
  onEvent(event: SessionEvent): void
  grant: Grant
  resolve(answer: ProtocolSendAnswer): void
}

const nobodyAsked: Grant = async () => false

/** The host's end of the process that sends requests: started for the first one, then kept. */
export class RequestEngine {
  #process: ChildProcess | undefined
  readonly #runs = new Map<number, Run>()
  #lastId = 0

  /** @param program the script of the process; it lies beside the built host */
  constructor(private readonly program = join(import.meta.dirname, '../engine/main.js')) {}

  /** Starts what the first request, or the first with a script, would else wait for. */
  getReady(withScripts = false): void {
    this.#process ??= this.#start()
    if (withScripts) this.#process.send({ expectsScripts: true } satisfies ToEngine)
  }

  send(
    order: RequestOrder,
    signal: AbortSignal,
    onEvent: Run['onEvent'],
    grant = nobodyAsked,
  ): Promise<ProtocolSendAnswer> {
    const id = ++this.#lastId
    const stop = () => this.#say({ id, stop: true })
    return new Promise<ProtocolSendAnswer>((resolve) => {
      this.#runs.set(id, { onEvent, grant, resolve })
      this.#say({ id, order })
      onAbort(signal, stop)
    }).finally(() => signal.removeEventListener('abort', stop))
  }

  /** It ends by itself once nobody is on the line, and takes the scripts that run with it. */
  end(): void {
    if (this.#process?.connected) this.#process.disconnect()
  }

  #say(message: ToEngine): void {
    this.getReady()
    this.#process!.send(message)
  }

  #start(): ChildProcess {
    const started = fork(this.program, {
      serialization: 'advanced',
      // What its libraries do is no news for whoever started the program.
      execArgv: ['--no-deprecation'],
      stdio: ['ignore', 'ignore', 'inherit', 'ipc'],
    })
    started.on('message', (message: FromEngine) => {
      const run = this.#runs.get(message.id)
      if ('event' in message) return run?.onEvent(message.event)
      if ('wish' in message) {
        const { id, question, wish } = message
        return void run
          ?.grant(wish)
          .then((isGranted) => this.#runs.has(id) && this.#say({ id, question, isGranted }))
      }
      this.#runs.delete(message.id)
      run?.resolve(message.answer)
    })
    const onLost = () => {
      // What it says last must not hurt its successor.
      if (this.#process !== started) return
      this.#process = undefined
      const message = 'The process that sends requests has ended. Send the request again.'
      for (const run of this.#runs.values()) {
        run.resolve({ success: false, error: message, result: { error: { message } } })
      }
      this.#runs.clear()
    }
    return started.on('exit', onLost).on('error', onLost)
  }
}
