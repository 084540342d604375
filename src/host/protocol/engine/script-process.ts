import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { promisify } from 'node:util'
import readLibraries from 'postman-sandbox/lib/bootcode'
import Sandbox, { type Context, type ScriptEvent } from 'postman-sandbox/lib/postman-sandbox'

interface ScriptOutcome {
  error?: unknown
  result?: unknown
}

/** The interface of scripts, with all its libraries: two megabytes of code. */
let libraries: Buffer | undefined
readLibraries((_, code) => {
  libraries = Buffer.from(code)
})

/**
 * What the process runs before anything else. It reads the libraries, then waits on the line that later carries the
 * scripts for the few words that connect both; then nothing in it can reach the system any more. The braces keep its
 * own names from the scripts.
 */
const program = `{
  const load = require
  const libraries = new (load('vm').Script)(load('fs').readFileSync(0, 'utf8'))
  const given = {
    vm: { runInThisContext: () => libraries.runInThisContext() },
    worker_threads: { parentPort: { postMessage: process.send.bind(process), on: process.on.bind(process) } },
  }
  process.once('disconnect', process.exit.bind(process))
  process.once('message', ({ __init_uvm: connect }) => {
    for (const name of ['kill', '_kill', '_debugProcess', '_debugEnd', 'abort']) delete process[name]
    const require = (name) => given[name]
    eval(connect)
  })
}`

/** Node's own guard: no files, no further processes, no native code. */
const guard = process.allowedNodeEnvironmentFlags.has('--permission')
  ? '--permission'
  : '--experimental-permission'

const memoryLimit = '--max-old-space-size=512'

/** That limit counts no typed arrays. Linux sets one for all that a process holds, in kilobytes. */
const [shell, ...limited] =
  process.platform === 'linux'
    ? ['/bin/sh', '-c', 'ulimit -d 1048576; exec "$0" "$@"', process.execPath]
    : [process.execPath]

/** A process that answers nothing for so long is kept busy by a loop without end. */
const longestSilence = 20_000

/** One that runs in circles does not notice that it is alone. */
const running = new Set<ChildProcess>()
process.once('exit', () => {
  for (const child of running) child.kill('SIGKILL')
})

/** Where the scripts of one request run: a process that holds nothing of ours and can be ended at any time. */
export class ScriptProcess {
  /** Fails when the process doesn't start. */
  readonly context: Promise<Context>
  readonly #process: ChildProcess
  /** Fails when the process goes by itself. */
  readonly #lost: Promise<never>

  constructor() {
    this.#process = spawn(shell!, [...limited, '--no-warnings', guard, memoryLimit, '-e', program], {
      stdio: ['pipe', 'ignore', 'ignore', 'ipc'],
      // Windows starts nothing without it.
      env: { SystemRoot: process.env.SystemRoot },
    })
    const line = {
      postMessage: (message: object) => void (this.#process.connected && this.#process.send(message)),
      on: (event: string, listener: (...args: unknown[]) => void) => this.#process.on(event, listener),
      off: (event: string, listener: (...args: unknown[]) => void) => this.#process.off(event, listener),
    }
    running.add(this.#process)
    this.#lost = once(this.#process, 'exit').then(() => {
      running.delete(this.#process)
      throw new Error('The script used up its memory and was ended.')
    })
    // A process that is ended early leaves the rest unread.
    this.#process.stdin!.on('error', () => {}).end(libraries)
    const context = new Sandbox()
    const connected = promisify(context.initialize.bind(context))({}, { _sandbox: line, bootCode: '' })
    this.context = Promise.race([connected, this.#lost])
    // Whoever runs a script hears of it.
    this.#lost.catch(() => {})
    this.context.then((context) => context.on('error', () => {})).catch(() => {})
  }

  /**
   * Runs a script and waits for it as long as the process still answers.
   *
   * @param patienceMs how long it may work without a pause, if that is less than usual
   */
  async execute(
    event: ScriptEvent,
    options: object,
    signal: AbortSignal,
    patienceMs = longestSilence,
  ): Promise<ScriptOutcome> {
    const context = await this.context
    const over = new AbortController()
    let watch: NodeJS.Timeout | undefined
    try {
      return await new Promise((resolve, reject) => {
        signal.throwIfAborted()
        signal.addEventListener('abort', () => reject(signal.reason), { signal: over.signal })
        this.#lost.catch(reject)
        context.execute(event, options, (error, result) => resolve({ error, result }))
        // Not by the clock: after a sleep of the machine, or of this process, no answer had its turn yet.
        let unanswered = 0
        watch = setInterval(() => {
          if (unanswered++ === 5) reject(new Error('The script runs for ever and was ended.'))
          context.ping(() => {
            unanswered = 0
          })
        }, Math.min(patienceMs, longestSilence) / 5)
      })
    } finally {
      over.abort()
      clearInterval(watch)
    }
  }

  get hasEnded(): boolean {
    return !running.has(this.#process)
  }

  end(): void {
    this.#process.kill('SIGKILL')
  }
}
