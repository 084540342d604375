import { fork } from 'node:child_process'
import { join } from 'node:path'
import { onAbort } from '../abort-signals'
import type { FromReader, SourceTask, SourceTasks } from './tasks'

export interface ReaderOptions {
  signal?: AbortSignal
  onProgress?: (progress: { phase: string; detail?: string }) => void
  patienceMs?: number
  memoryMb?: number
  /** The script of the process; it lies beside the built host. */
  program?: string
}

/** Has source code read by a process of its own, which ends when it has answered, at a limit, or with the signal. */
export function askReader<T extends SourceTask>(
  task: T,
  ask: SourceTasks[T]['ask'],
  {
    signal,
    onProgress,
    patienceMs = 10 * 60_000,
    memoryMb = 2048,
    program = join(import.meta.dirname, '../source-code/main.js'),
  }: ReaderOptions = {},
): Promise<SourceTasks[T]['answer']> {
  return new Promise<SourceTasks[T]['answer']>((resolve, reject) => {
    if (signal?.aborted) return reject(new Error('Stopped.'))
    const reader = fork(program, {
      serialization: 'advanced',
      execArgv: ['--no-deprecation', `--max-old-space-size=${memoryMb}`],
      // What Node.js prints when its memory ends is no news for whoever started the program.
      stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
    })
    const end = (reason: string) => {
      reject(new Error(reason))
      reader.kill('SIGKILL')
    }
    const stop = () => end('Stopped.')
    const timer = setTimeout(() => end('Reading the source code takes too long.'), patienceMs)
    reader.on('message', (message: FromReader) => {
      if ('progress' in message) onProgress?.(message.progress)
      else if ('failure' in message) reject(new Error(message.failure))
      else resolve(message.answer as SourceTasks[T]['answer'])
    })
    reader.on('error', reject)
    reader.on('exit', () => {
      clearTimeout(timer)
      signal?.removeEventListener('abort', stop)
      reject(new Error('Reading the source code needs more memory than it may have.'))
    })
    if (signal) onAbort(signal, stop)
    reader.send({ task, ask })
  })
}
