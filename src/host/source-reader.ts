import { type ChildProcess, fork } from 'node:child_process'
import { join } from 'node:path'
import type { FromReader, SourceTask, SourceTasks } from '../source-code/tasks'
import { onAbort } from './abort-signals'

export interface ReaderProgram {
  /** The script of the process; it lies beside the built host. */
  program?: string
  memoryMb?: number
}

export interface ReadingOptions {
  signal?: AbortSignal
  onProgress?: (progress: { phase: string; detail?: string }) => void
  patienceMs?: number
}

/**
 * Has source code read by a process of its own, one task after another. Starting it takes longer than reading a file: it
 * stays until it is closed. A task that fails may end it, and the next begins another.
 */
export class SourceReader {
  #process: ChildProcess | undefined
  readonly program: string

  constructor(private readonly options: ReaderProgram = {}) {
    this.program = options.program ?? join(import.meta.dirname, '../source-code/main.js')
  }

  ask<T extends SourceTask>(
    task: T,
    ask: SourceTasks[T]['ask'],
    { signal, onProgress, patienceMs = 10 * 60_000 }: ReadingOptions = {},
  ): Promise<SourceTasks[T]['answer']> {
    return new Promise<SourceTasks[T]['answer']>((resolve, reject) => {
      if (signal?.aborted) return reject(new Error('Stopped.'))
      // One that has died meanwhile hears nothing any more.
      if (!this.#process?.connected) this.#process = this.#start()
      const reader = this.#process
      const settle = (finish: () => void) => {
        clearTimeout(timer)
        signal?.removeEventListener('abort', stop)
        reader.removeAllListeners()
        // An error that nobody hears would end the host.
        reader.on('error', () => {})
        finish()
      }
      const fail = (reason: string) =>
        settle(() => {
          this.#process = undefined
          reader.kill('SIGKILL')
          reject(new Error(reason))
        })
      const stop = () => fail('Stopped.')
      const timer = setTimeout(fail, patienceMs, 'Reading the source code takes too long.')
      reader.on('message', (message: FromReader) => {
        if ('progress' in message) onProgress?.(message.progress)
        else if ('failure' in message) settle(() => reject(new Error(message.failure)))
        else settle(() => resolve(message.answer as SourceTasks[T]['answer']))
      })
      reader.on('error', (error) => fail(error.message))
      reader.on('exit', () => fail('Reading the source code needs more memory than it may have.'))
      if (signal) onAbort(signal, stop)
      reader.send({ task, ask })
    })
  }

  /** Between two tasks only. */
  close(): void {
    // It ends by itself when nobody speaks to it any more.
    if (this.#process?.connected) this.#process.disconnect()
    this.#process = undefined
  }

  #start(): ChildProcess {
    const { memoryMb = 2048 } = this.options
    return fork(this.program, {
      serialization: 'advanced',
      // Most of what it makes is soon of no use: with more room for that, a tenth of the time is saved.
      execArgv: ['--no-deprecation', `--max-old-space-size=${memoryMb}`, '--max-semi-space-size=64'],
      // What Node.js prints when its memory ends is no news for whoever started the program.
      stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
    })
  }
}
