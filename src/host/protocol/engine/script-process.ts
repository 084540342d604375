import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { promisify } from 'node:util'
import sandbox, { type Context } from 'postman-sandbox'

/**
 * What the process runs before anything else. It gets the interface of scripts as a text, over the line that later
 * carries the scripts; then nothing in it can reach the system any more.
 */
const program = `
const load = require
const port = { postMessage: process.send.bind(process), on: process.on.bind(process) }
process.once('disconnect', process.exit.bind(process))
process.once('message', ({ __init_uvm: firmware }) => {
  for (const name of ['kill', '_kill', '_debugProcess', '_debugEnd', 'abort']) delete process[name]
  const require = (name) => (name === 'worker_threads' ? { parentPort: port } : load(name))
  eval(firmware)
})
`

/** Node's own guard: no files, no further processes, no native code. */
const guard = process.allowedNodeEnvironmentFlags.has('--permission')
  ? '--permission'
  : '--experimental-permission'

/** Where the scripts of one request run: a process that holds nothing of ours and can be ended at any time. */
export class ScriptProcess {
  readonly context: Promise<Context>
  readonly #process: ChildProcess

  constructor() {
    this.#process = spawn(process.execPath, ['--no-warnings', guard, '-e', program], {
      stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
      // Windows starts nothing without it.
      env: { SystemRoot: process.env.SystemRoot },
    })
    const line = {
      postMessage: (message: object) => void (this.#process.connected && this.#process.send(message)),
      on: (event: string, listener: (...args: unknown[]) => void) => this.#process.on(event, listener),
      off: (event: string, listener: (...args: unknown[]) => void) => this.#process.off(event, listener),
    }
    const failed = once(this.#process, 'exit').then(() =>
      Promise.reject(new Error('The script process ended.')),
    )
    this.context = Promise.race([promisify(sandbox.createContext)({ _sandbox: line }), failed])
    this.context.catch(() => {}) // Whoever runs a script hears of it.
    failed.catch(() => {})
  }

  end(): void {
    this.#process.kill('SIGKILL')
    // Starting one takes longer than most scripts do.
    spare ??= new ScriptProcess()
  }
}

let spare: ScriptProcess | undefined

/** A process that no script has run in. Whoever takes it ends it. */
export function takeScriptProcess(): ScriptProcess {
  const taken = spare ?? new ScriptProcess()
  spare = undefined
  return taken
}
