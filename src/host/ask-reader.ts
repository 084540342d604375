import type { SourceTask, SourceTasks } from '../source-code/tasks'
import { type ReaderProgram, type ReadingOptions, SourceReader } from './source-reader'

export type ReaderOptions = ReaderProgram & ReadingOptions

/** One task for a process that reads source code, and ends with it. */
export async function askReader<T extends SourceTask>(
  task: T,
  ask: SourceTasks[T]['ask'],
  options: ReaderOptions = {},
): Promise<SourceTasks[T]['answer']> {
  const reader = new SourceReader(options)
  try {
    return await reader.ask(task, ask, options)
  } finally {
    reader.close()
  }
}
