/*
 * Sends one request through the protocol engine and hands its answer back with the time it took.
 * The body is encoded first, because its media type decides which Content-Type goes out. One timer
 * then bounds the whole exchange. For a stream, the timer and the event counter both stop with
 * HeardEnough; for a plain request, running out of time is an error.
 */
import type { ProtocolResponse } from '../../bridge/services/protocol'
import { sampleBytes } from '../../openapi/example-value/sample-files'
import { longestAnswer, mostTestEvents, patienceMs, streamMs } from '../../openapi/judge/verdict'
import { SseParser } from '../../request/model/sse-parser'
import type { Outgoing, OutgoingBody } from '../../snippets/outgoing'
import { transportFrom } from '../network/transport'
import { HeardEnough } from '../protocol/engine/event-stream'
import { type FormPart, multipart } from '../protocol/engine/outgoing'
import { responseOf } from '../protocol/engine/response-of'
import { send } from '../protocol/engine/send'

const rules = {
  transport: transportFrom({ proxy: { mode: 'system' } }),
  maxResponseSize: longestAnswer,
  // A redirect is an answer of its own: the document describes it.
  followRedirects: false,
  maxRedirects: 0,
}

/** Sends a request in the way of the whole program, and waits for its answer; of a stream, for its first events. */
export async function sendRequest(
  { method, url, headers, body }: Outgoing,
  isStream: boolean,
): Promise<ProtocolResponse> {
  const started = performance.now()
  const { type, content } = bodyOf(body)
  // Where the body brings a type, a Content-Type among the given headers gives way to it, in any
  // spelling, so that the two never go out together. Without such a type the given header stays.
  const header = headers
    .filter(([name]) => !type || name.toLowerCase() !== 'content-type')
    .map(([key, value]) => ({ key, value }))
  const late = new AbortController()
  const reason = isStream ? new HeardEnough() : new Error('The operation was aborted due to timeout')
  const clock = setTimeout(() => late.abort(reason), isStream ? streamMs : patienceMs)
  try {
    const received = await send(
      {
        method,
        url,
        header: [...header, ...(type ? [{ key: 'Content-Type', value: type }] : [])],
        ...(content && { body: content }),
      },
      undefined,
      rules,
      late.signal,
      isStream ? { stream: firstEvents() } : {},
    )
    return responseOf(received, Math.round(performance.now() - started))
  } finally {
    // A timer left running would keep the process alive until it fires.
    clearTimeout(clock)
  }
}

function firstEvents() {
  let heard = 0
  // One decoder serves all chunks: with stream set it holds back the bytes of a character cut in
  // two, so an "é" split over two chunks still reaches the parser whole.
  const decoder = new TextDecoder()
  const parser = new SseParser(() => heard++)
  return {
    onData(chunk: Uint8Array) {
      parser.push(decoder.decode(chunk, { stream: true }))
      // Counted after the whole chunk is parsed, so a chunk with several events may carry the
      // count past the limit.
      if (heard >= mostTestEvents) throw new HeardEnough()
    },
  }
}

function bodyOf(body: OutgoingBody): { type?: string; content?: Blob } {
  switch (body.kind) {
    case 'text':
      return { type: body.mediaType, content: new Blob([body.text]) }
    case 'file':
      return { type: body.mediaType, content: new Blob([sampleBytes(body.mediaType)]) }
    case 'multipart': {
      const form = multipart(
        body.parts.map(({ name, text, type, file }): FormPart => {
          if (!file) return { name, type, content: text }
          const content = new Blob([sampleBytes(file.type)])
          return { name, fileName: file.name, type: file.type, content }
        }),
      )
      return { type: form.type, content: form.body }
    }
    default:
      return {}
  }
}
