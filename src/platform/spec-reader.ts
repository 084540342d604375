import type { JsonObject } from '../base/record'
import { inSteps, type Steps } from '../base/steps'
import { changeBetween, partOf, type TextChange } from '../base/text-change'
import { applyChange } from '../openapi/document-change'
import { addPart } from '../openapi/document-parts'
import { rememberSpec, type SpecText } from '../openapi/parse-spec'
import type { SpecParserAnswer, SpecParserRequest } from '../openapi/spec-parser.worker'

/** Parses the versions of one document away from the page. */
export interface SpecReader {
  /** Texts that come while another is parsed give way to the newest. */
  read(text: string): void
  close(): void
}

/**
 * Only changes travel between page and worker, and an unchanged part of the document keeps its objects: handing over
 * 13 MB would stop the page for a moment after each pause in typing.
 *
 * @param show gets each document, or null for a text that can't be parsed. `parseSpecCached` knows the text by then.
 * @param known what the page has parsed itself
 */
export function openSpecReader(
  show: (document: unknown, text: string) => void,
  known: SpecText = { text: '', document: undefined },
): SpecReader {
  let worker: Worker | undefined
  /** The text that the worker holds, and the last document that it could read. */
  let held = known
  let isBusy = false
  let waiting: string | undefined
  let isClosed = false
  /** A new document, as far as it has arrived. */
  let arriving: JsonObject | undefined
  let posted = Promise.resolve()

  const finish = (answer: unknown) => {
    if (isClosed) return
    const { text } = held
    isBusy = false
    if (waiting !== undefined) send(waiting)
    show(answer, text)
  }
  const fail = () => {
    worker?.terminate()
    worker = undefined
    arriving = undefined
    finish(null)
  }
  const start = () => {
    const started = new Worker(new URL('../openapi/spec-parser.worker.ts', import.meta.url), {
      type: 'module',
      name: 'spec-parser',
    })
    started.onerror = fail
    started.onmessage = ({ data }: MessageEvent<SpecParserAnswer>) => {
      if (data === null) return finish(null)
      if (typeof data === 'object') {
        arriving = addPart(arriving, data.part)
        return
      }
      const document = applyChange(arriving ?? held.document, JSON.parse(data))
      arriving = undefined
      held = rememberSpec({ text: held.text, document })
      finish(document)
    }
    held = known
    post(started, { start: 0, end: 0, inserted: known.text, isKnown: true })
    return started
  }
  const post = (target: Worker, change: TextChange & { isKnown?: true }) => {
    posted = posted.then(() => inSteps(postInSlices(target, change)))
  }
  const send = (text: string) => {
    isBusy = true
    waiting = undefined
    try {
      worker ??= start()
      post(worker, changeBetween(held.text, text))
    } catch {
      setTimeout(fail)
    }
    held = { text, document: held.document }
  }

  // Ahead of the first change: the worker has to read what the page knows.
  try {
    if (known.text) worker = start()
  } catch {
    // The first text finds out as well.
  }

  return {
    read(text) {
      if (isBusy) waiting = text
      else send(text)
    },
    close() {
      isClosed = true
      worker?.terminate()
    },
  }
}

const sliceLength = 1_000_000

/** To hand over a long text at once would hold up the page. */
function* postInSlices(worker: Worker, { inserted, ...change }: TextChange): Steps<void> {
  const post = (request: SpecParserRequest) => worker.postMessage(request)
  let start = 0
  for (; inserted.length - start > sliceLength; start += sliceLength) {
    post({ slice: partOf(inserted, start, start + sliceLength) })
    yield
  }
  post({ ...change, inserted: partOf(inserted, start, inserted.length) })
}
