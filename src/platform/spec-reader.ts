import { commonEnd, commonStart } from '../base/common-ends'
import { applyChange } from '../openapi/document-change'
import { rememberSpec } from '../openapi/parse-spec'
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
 */
export function openSpecReader(show: (document: unknown, text: string) => void): SpecReader {
  let worker: Worker | undefined
  /** What the worker holds. */
  let sent = ''
  let document: unknown
  let isBusy = false
  let waiting: string | undefined
  let isClosed = false

  const finish = (answer: unknown) => {
    if (isClosed) return
    const text = sent
    isBusy = false
    if (waiting !== undefined) send(waiting)
    show(answer, text)
  }
  const fail = () => {
    worker?.terminate()
    worker = undefined
    finish(null)
  }
  const start = () => {
    sent = ''
    document = undefined
    const started = new Worker(new URL('../openapi/spec-parser.worker.ts', import.meta.url), {
      type: 'module',
      name: 'spec-parser',
    })
    started.onerror = fail
    started.onmessage = ({ data }: MessageEvent<SpecParserAnswer>) => {
      if (data === null) return finish(null)
      document = applyChange(document, JSON.parse(data))
      rememberSpec({ text: sent, document })
      finish(document)
    }
    return started
  }
  const send = (text: string) => {
    isBusy = true
    waiting = undefined
    try {
      worker ??= start()
    } catch {
      sent = text
      return void setTimeout(fail)
    }
    const begin = commonStart(sent, text)
    const same = commonEnd(sent, text, Math.min(sent.length, text.length) - begin)
    const request: SpecParserRequest = {
      start: begin,
      end: sent.length - same,
      inserted: text.slice(begin, text.length - same),
    }
    sent = text
    worker.postMessage(request)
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
