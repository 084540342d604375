import { rememberSpec } from '../openapi/parse-spec'
import type { SpecParserAnswer } from '../openapi/spec-parser.worker'

/**
 * Parses a text too long for the page's own thread. `done` gets the document, or null when there is none, and never
 * once the returned function was called. From then on `parseSpecCached` knows the text, too.
 */
export function parseInWorker(text: string, done: (document: unknown) => void): () => void {
  let worker: Worker | undefined
  let isWanted = true
  const cancel = () => {
    isWanted = false
    worker?.terminate()
  }
  const finish = (document: unknown) => {
    if (!isWanted) return
    cancel()
    done(document)
  }
  try {
    worker = new Worker(new URL('../openapi/spec-parser.worker.ts', import.meta.url), {
      type: 'module',
      name: 'spec-parser',
    })
  } catch {
    setTimeout(finish, 0, null)
    return cancel
  }
  worker.onerror = () => finish(null)
  worker.onmessage = ({ data }: MessageEvent<SpecParserAnswer>) => {
    if (isWanted && data.document !== null) rememberSpec({ text, document: data.document })
    finish(data.document)
  }
  worker.postMessage({ text })
  return cancel
}
