import { Worker } from 'node:worker_threads'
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
  named: async ({ root, names, near }) =>
    (await import('./evidence/code-by-name')).codeByName(root, names, near),
  overview: async ({ root, handlers }) =>
    (await import('./evidence/program-overview')).programOverview(root, handlers),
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
// The process that waited for answers has gone.
process.once('disconnect', () => process.exit())

/** In the midst of a file we hear nothing of that: this thread does. */
function endWithHost({ ppid: host } = process): void {
  const watch = `setInterval(() => {
    try {
      if (process.ppid === ${host}) return process.kill(${host}, 0)
    } catch (error) {
      if (error.code === 'EPERM') return
    }
    process.kill(process.pid, 'SIGKILL')
  }, 1000)`
  new Worker(watch, { eval: true, execArgv: [], resourceLimits: { maxOldGenerationSizeMb: 16 } }).unref()
}
endWithHost()
