import { errorText } from '../base/error-text'
import type { FromReader, SourceTask, SourceTasks, ToReader } from './tasks'

/**
 * Reads source code beside the host, for as long as it is asked. Whatever a project's files make it do, it can be
 * stopped, and its memory is its own. It loads only what a task needs.
 */
const tasks: { [T in SourceTask]: (ask: SourceTasks[T]['ask']) => Promise<SourceTasks[T]['answer']> } = {
  async scan(ask) {
    const { scan } = await import('./scan/scan')
    return scan(ask, (phase, detail) => say({ progress: { phase, ...(detail && { detail }) } }))
  },
  async validate({ document }) {
    const { validateOpenApiDocument } = await import('../openapi/validate/validate-document')
    return (await validateOpenApiDocument(document)).valid
  },
  outlines: async (ask) => (await import('./outlines')).readOutlines(ask),
}

const say = (message: FromReader) => process.send!(message)

process.on('message', async ({ task, ask }: ToReader) => {
  try {
    // The types of a table can't say that both belong together.
    const work = tasks[task] as (ask: unknown) => Promise<unknown>
    say({ answer: await work(ask) })
  } catch (error) {
    say({ failure: errorText(error) })
  }
})
// Nobody waits for an answer any more.
process.once('disconnect', () => process.exit())
