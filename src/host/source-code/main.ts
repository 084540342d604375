import { errorText } from '../../base/error-text'
import { readOutlines } from './outlines'
import type { FromReader, SourceTask, SourceTasks, ToReader } from './tasks'

/**
 * Reads source code beside the host: each task in a process of its own, which ends with it. Whatever a project's files
 * make it do, it can be stopped, and its memory is its own.
 */
const tasks: { [T in SourceTask]: (ask: SourceTasks[T]['ask']) => Promise<SourceTasks[T]['answer']> } = {
  outlines: ({ root, paths }) => readOutlines(root, paths),
}

const say = (message: FromReader, then?: () => void) => process.send!(message, undefined, {}, then)

process.once('message', async ({ task, ask }: ToReader) => {
  const end = () => process.disconnect()
  try {
    say({ answer: await tasks[task](ask) }, end)
  } catch (error) {
    say({ failure: errorText(error) }, end)
  }
})
// Nobody waits for an answer any more.
process.once('disconnect', () => process.exit())
