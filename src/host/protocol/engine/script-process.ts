import { type ChildProcess, execFile, spawn } from 'node:child_process'
import { once } from 'node:events'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { promisify } from 'node:util'
import readLibraries from 'postman-sandbox/.cache/bootcode.browser'
import Sandbox, { type Context, type ScriptEvent } from 'postman-sandbox/lib/postman-sandbox'
import { aboutLibraries } from '../script-realm/door'

interface ScriptOutcome {
  error?: unknown
  result?: unknown
}

/** The interface of scripts, with all its libraries: two megabytes of code. */
let libraries = Buffer.alloc(0)
readLibraries((_, code) => {
  libraries = Buffer.from(code)
})

/** The two halves of the process (see script-realm/), each built into a file. */
const programs = join(import.meta.dirname, 'scripts')

/** Node's own guard: no files, no further processes, no native code. */
const guard = process.allowedNodeEnvironmentFlags.has('--permission')
  ? '--permission'
  : '--experimental-permission'

const flags = [
  '--no-warnings',
  guard,
  // Even a function of Node's that got into the realm of the scripts could make no other.
  '--disallow-code-generation-from-strings',
  // What Node calls while a script runs has to be of the script's own realm.
  '--expose-internals',
  '--max-old-space-size=512',
  // In megabytes. The libraries alone fill the usual one a dozen times.
  '--min-semi-space-size=8',
]

/** That limit counts no typed arrays. Linux sets one for all that a process holds, in kilobytes. */
const [shell, ...limited] =
  process.platform === 'linux'
    ? ['/bin/sh', '-c', 'ulimit -d 1048576; exec "$0" "$@"', process.execPath]
    : [process.execPath]

/**
 * What every process would else compile anew. It comes from one that has run nothing but a script of ours, and lies
 * nowhere but here: no other script has a hand in it.
 */
let compiled: Buffer = Buffer.alloc(0)
let isCompiling = false
async function compileLibraries(): Promise<void> {
  if (isCompiling) return
  isCompiling = true
  const process = new ScriptProcess()
  try {
    await process.warmUp()
    compiled = await process.compiledLibraries()
  } finally {
    process.end()
  }
}

const firstScript = {
  listen: 'test' as const,
  script: {
    exec: [
      'pm.environment.set("a", pm.response.json().a)',
      'pm.test("a", () => { pm.response.to.have.status(200); pm.expect(pm.environment.get("a")).to.eql(1) })',
    ],
  },
}
const firstAnswer = {
  response: { code: 200, status: 'OK', header: [], stream: { type: 'Base64', data: btoa('{"a":1}') } },
}

/** How the process ends by itself: where it finds a way out, and where Node doesn't know one of the flags. */
const unfitCodes = [1, 9]
const unfit = `Node.js ${process.version} can’t keep scripts apart from the system, so none is run.`

/** A process that answers nothing for so long is kept busy by a loop without end. */
const longestSilence = 20_000

/** One that runs in circles does not notice that it is alone. */
const running = new Set<ChildProcess>()
process.once('exit', () => {
  for (const child of running) child.kill('SIGKILL')
})

/**
 * What the libraries take for a worker. Only texts pass: a script could else forge the messages by which processes of
 * Node's speak to each other.
 */
function lineTo(process: ChildProcess) {
  const say = (text: string) => void (process.connected && process.send(text))
  return {
    postMessage({ __init_uvm: code, __id_uvm: id, __emit_uvm: text }: Record<string, string>) {
      say(code ?? `${id} ${text}`)
    },
    on(event: string, listener: (message: object) => void) {
      if (event !== 'message') return process.on(event, listener)
      process.on('message', (text: unknown) => {
        const [, id, emitted] = /^(\S+) (.*)$/s.exec(String(text)) ?? []
        if (id) listener({ __id_uvm: id, __emit_uvm: emitted })
      })
    },
    off() {},
  }
}

/** Linux can take all ways to open something, sockets too, from a process that has what it needs. */
async function shutOff({ pid }: ChildProcess): Promise<void> {
  if (process.platform !== 'linux') return
  // Where the command is missing, the other walls have to do.
  await promisify(execFile)('prlimit', ['--nofile=0:0', '--pid', String(pid)]).catch(() => {})
}

/** Where the scripts of one request run: a process that holds nothing of ours and can be ended at any time. */
export class ScriptProcess {
  /** Fails when the process doesn't start. */
  readonly context: Promise<Context>
  readonly #process: ChildProcess
  /** Fails when the process goes by itself. */
  readonly #lost: Promise<never>

  constructor(folder = programs) {
    const outside = readFileSync(join(folder, 'outside/main.js'), 'utf8')
    const inside = readFileSync(join(folder, 'inside/main.js'))
    this.#process = spawn(shell!, [...limited, ...flags, '-e', outside], {
      stdio: ['pipe', 'ignore', 'ignore', 'ipc'],
      // Windows starts nothing without it.
      env: { SystemRoot: process.env.SystemRoot },
    })
    const line = lineTo(this.#process)
    running.add(this.#process)
    const sandbox = new Sandbox()
    this.#lost = once(this.#process, 'exit').then(([code]) => {
      running.delete(this.#process)
      // It would else miss its partner half a minute later, and take this whole process with it.
      sandbox.disconnect(() => {})
      throw new Error(unfitCodes.includes(code) ? unfit : 'The script used up its memory and was ended.')
    })
    // A process that is ended early leaves the rest unread.
    const lengths = Buffer.from(`${inside.length} ${compiled.length}\n`)
    this.#process.stdin!.on('error', () => {}).end(Buffer.concat([lengths, inside, compiled, libraries]))
    const connect = promisify(sandbox.initialize.bind(sandbox))
    this.context = Promise.race([
      this.#lost,
      connect({}, { _sandbox: line, bootCode: '', serializeLogs: true }),
    ]).then(async (context) => {
      await shutOff(this.#process)
      // Later, so that the first script doesn't wait for it.
      compileLibraries().catch(() => {})
      return context
    })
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

  /** Runs a script of ours: the first one loads half of what scripts can use. */
  async warmUp(): Promise<void> {
    await this.execute(firstScript, { context: firstAnswer }, new AbortController().signal)
  }

  /** The libraries as the process has compiled them by now. */
  compiledLibraries(): Promise<Buffer> {
    const answer = new Promise<Buffer>((resolve) => {
      this.#process.on('message', (text: string) => {
        if (text.startsWith(aboutLibraries)) resolve(Buffer.from(text.slice(aboutLibraries.length), 'base64'))
      })
    })
    this.#process.send(aboutLibraries)
    return Promise.race([this.#lost, answer])
  }

  get hasEnded(): boolean {
    return !running.has(this.#process)
  }

  end(): void {
    this.#process.kill('SIGKILL')
  }
}
