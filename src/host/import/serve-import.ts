import { join } from 'node:path'
import { Worker } from 'node:worker_threads'
import type { ConvertedSource } from '../../openapi/import/convert-source'
import { withinTime } from '../abort-signals'
import { answering } from '../answering'
import type { Host } from '../host'

interface ConverterOptions {
  /** The script of the threads; it lies beside the built host. */
  program?: string
  patienceMs?: number
}

/**
 * Turns what other tools write into OpenAPI documents. Each text gets a thread of its own: what it makes that do, or how
 * long it takes, is nothing to the rest of the host.
 */
export function serveImport(
  host: Host,
  { program = join(import.meta.dirname, '../converter/main.js'), patienceMs = 60_000 }: ConverterOptions = {},
): void {
  host.handle('import:convert', (workerData, { gone }) =>
    answering(async () => {
      const worker = new Worker(program, { workerData, resourceLimits: { maxOldGenerationSizeMb: 2048 } })
      const stop = withinTime(gone, patienceMs)
      try {
        return await new Promise<ConvertedSource>((resolve, reject) => {
          worker.on('message', resolve)
          worker.on('error', reject)
          stop.addEventListener('abort', () => reject(new Error('The source takes too long to convert.')))
        })
      } finally {
        await worker.terminate()
      }
    }),
  )
}
