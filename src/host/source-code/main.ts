import { errorText } from '../../base/error-text'
import { validateOpenApiDocument } from '../../openapi/validate/validate-document'
import { readOutlines } from './outlines'
import { scan } from './scan/scan'
import type { FromReader, SourceTask, SourceTasks, ToReader } from './tasks'

/**
 * Reads source code beside the host: each task in a process of its own, which ends with it. Whatever a project's files
 * make it do, it can be stopped, and its memory is its own.
 */
const tasks: { [T in SourceTask]: (ask: SourceTasks[T]['ask']) => Promise<SourceTasks[T]['answer']> } = {
  scan: (ask) => scan(ask, (phase, detail) => say({ progress: { phase, ...(detail && { detail }) } })),
  validate: async ({ document }) => (await validateOpenApiDocument(document)).valid,
  outlines: readOutlines,
}

const say = (message: FromReader, then?: () => void) => process.send!(message, undefined, {}, then)

process.once('message', async ({ task, ask }: ToReader) => {
  const end = () => process.disconnect()
  try {
    // The types of a table can't say that both belong together.
    const work = tasks[task] as (ask: unknown) => Promise<unknown>
    say({ answer: await work(ask) }, end)
  } catch (error) {
    say({ failure: errorText(error) }, end)
  }
})
// Nobody waits for an answer any more.
process.once('disconnect', () => process.exit())
