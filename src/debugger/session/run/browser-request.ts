/*
 * Sends a request with the page's own fetch and puts the answer into the session's store. What
 * fetch would reject is refused first, with a message that explains it. An answer that is an event
 * stream is then read event by event into the run's events, while another is collected whole, up
 * to the size limit, and stored as the result. After waiting, the code checks that the run is
 * still current before it writes to the store.
 */
import { base64 } from '../../../base/base64'
import { decodeText, mediaTypeOfBody, tellsBytes } from '../../../request/model/answer-text'
import type { DebugResponse } from '../../../request/model/debug-response'
import { requestError } from '../../../request/model/request-error'
import { isWrittenMedia } from '../../../request/model/response-media'
import { withoutHeaders } from '../../../request/model/sending/request-headers'
import { SseParser } from '../../../request/model/sse-parser'
import { classifySseEvent } from '../model/classify-sse-event'
import { browserBody } from './browser-body'
import type { Sending } from './sending'

/**
 * Fetch forbids these methods by its standard. They are compared in capitals, so "trace" is caught
 * too.
 */
const blockedMethods = ['CONNECT', 'TRACE', 'TRACK']

/** Sends one request from the page itself, as far as a browser allows it. */
export async function sendInBrowser(sending: Sending): Promise<void> {
  const { run, store, context, request, isCurrent } = sending
  const { t, protocol } = context
  const { url, method } = request
  const refuse = (message: string) => requestError('invalid_request', message)
  const verb = method.toUpperCase()
  const hasNoBody = verb === 'GET' || verb === 'HEAD'
  if (!/^https?:/.test(url)) throw refuse(t('debug.errors.useHttpUrl'))
  if (blockedMethods.includes(verb)) {
    throw refuse(`${method} is blocked by browser Fetch. Send this request from the Korrindal desktop app.`)
  }
  const body = browserBody(sending)
  // Fetch throws for GET or HEAD with a body, and even an empty text counts as one.
  if (hasNoBody && body !== undefined) throw refuse(t('debug.errors.browserRequestBody', { method }))

  const started = performance.now()
  const response = await fetchOrExplain(sending, {
    method,
    headers: {
      // Where the body is a form with files, the browser adds the boundary.
      ...(body instanceof FormData ? withoutHeaders(request.headers, 'content-type') : request.headers),
      ...(protocol === 'sse' && { Accept: 'text/event-stream' }),
    },
    body,
    signal: run.signal,
    credentials: 'omit',
  })
  if (!isCurrent()) return
  store.setState({ scriptReport: null, consoleEntries: [], warnings: [], state: `HTTP ${response.status}` })
  if (response.headers.get('content-type')?.includes('text/event-stream')) {
    await readEvents(response, sending)
  } else {
    const content = await readContent(response, sending)
    if (!isCurrent()) return
    store.setState({
      result: {
        status: response.status,
        statusText: response.statusText,
        headers: Object.fromEntries(response.headers),
        ...content,
        durationMs: Math.round(performance.now() - started),
      },
    })
  }
  if (isCurrent()) store.setState({ state: `Complete · HTTP ${response.status}` })
}

/** The browser says no more than that it failed. */
async function fetchOrExplain({ request, run, context }: Sending, options: RequestInit): Promise<Response> {
  try {
    return await fetch(request.url, options)
  } catch (error) {
    // An aborted run is no network failure, so its error goes on unchanged.
    if (run.signal.aborted) throw error
    throw requestError('network_error', context.t('debug.errors.browserGotNothing'))
  }
}

async function readEvents(response: Response, { events, context, isCurrent }: Sending): Promise<void> {
  if (!response.body) throw requestError('network_error', context.t('debug.errors.noReadableStream'))
  const parser = new SseParser(({ event, data }) =>
    events.push({ data, kind: classifySseEvent(event, data) }),
  )
  const decoder = new TextDecoder()
  for await (const bytes of piecesOf(response.body)) {
    if (!isCurrent()) return
    // A character may be split between two pieces, such as the two bytes of "ë". With stream set,
    // the decoder holds the first byte back until the next piece comes.
    parser.push(decoder.decode(bytes, { stream: true }))
  }
  // Without more bytes to come, this brings out what the decoder still holds.
  if (isCurrent()) parser.push(decoder.decode())
}

async function readContent(
  response: Response,
  { context, isCurrent }: Sending,
): Promise<Pick<DebugResponse, 'body' | 'bytes' | 'media' | 'size'>> {
  if (!response.body) return { body: '' }
  const { maxResponseSize } = context.request.settings
  const pieces: Uint8Array<ArrayBuffer>[] = []
  let size = 0
  for await (const bytes of piecesOf(response.body)) {
    // Leaving the loop also runs the cleanup of piecesOf, which cancels the transfer.
    if (!isCurrent()) return { body: '' }
    size += bytes.length
    // Counted while reading, so a body that is too large is stopped early and not held in full.
    // One of exactly the limit still passes.
    if (size > maxResponseSize) {
      throw requestError('invalid_request', context.t('debug.errors.responseTooLarge'))
    }
    pieces.push(bytes)
  }
  const bytes = new Uint8Array(await new Blob(pieces).arrayBuffer())
  const contentType = response.headers.get('content-type') ?? ''
  const type = mediaTypeOfBody(bytes, contentType)
  // Media that isn't written text, such as a picture, gets an empty body and is shown from its
  // data URL instead.
  const body = !type || isWrittenMedia(type) ? decodeText(bytes, contentType) : ''
  // The raw bytes are added only where no media type was found and the text doesn't tell them.
  return {
    body,
    ...(!type && !tellsBytes(body, bytes) && { bytes: base64(bytes) }),
    ...(type && { media: await dataUrlOf(new Blob([bytes], { type })) }),
    size,
  }
}

const dataUrlOf = (content: Blob): Promise<string> =>
  new Promise((resolve, reject) => {
    const reader = new FileReader()
    reader.onload = () => resolve(String(reader.result))
    reader.onerror = () => reject(reader.error)
    reader.readAsDataURL(content)
  })

/** Whoever stops reading ends the transfer, too. */
async function* piecesOf(body: ReadableStream<Uint8Array<ArrayBuffer>>) {
  const reader = body.getReader()
  try {
    for (;;) {
      const { done, value } = await reader.read()
      if (done) return
      yield value
    }
  } finally {
    // Reached at the end, on an error and when the reader's loop is left early. A stream that has
    // already failed rejects the cancel, which is ignored so that the first error is the one that
    // gets out.
    await reader.cancel().catch(() => {})
    reader.releaseLock()
  }
}
