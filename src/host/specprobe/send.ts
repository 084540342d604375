/*
 * Sends one prepared request over a connection opened for its address, and turns the answer into a
 * plain record of status, headers, body text and time taken. The connection is opened first and
 * closed in the end, whether the exchange succeeds or throws.
 */
import { FormData as OwnFormData } from 'undici'
import type { ProtocolResponse } from '../../bridge/services/protocol'
import type { Outgoing, OutgoingBody } from '../../snippets/outgoing'
import { openFetch, readText } from '../network/open-fetch'

const patienceMs = 30_000
const longestAnswer = 20_000_000

/** Redirects are answers of their own: the document describes them. */
export async function send({ method, url, headers, body }: Outgoing): Promise<ProtocolResponse> {
  const started = performance.now()
  const road = await openFetch(new URL(url), { proxy: { mode: 'system' } })
  try {
    const response = await road.fetch(url, {
      method,
      headers: headers.map(([name, value]) => [name, value]),
      body: bodyOf(body),
      redirect: 'manual',
      signal: AbortSignal.timeout(patienceMs),
    })
    // The text must be read to its end before the finally block closes the road. The time limit
    // still runs meanwhile: it covers the body as well as the headers.
    const text = await readText(response, longestAnswer)
    return {
      status: response.status,
      statusText: response.statusText,
      headers: Object.fromEntries(response.headers),
      body: text,
      size: text.length,
      url,
      durationMs: Math.round(performance.now() - started),
    }
  } finally {
    road.close()
  }
}

function bodyOf(body: OutgoingBody): string | FormData | undefined {
  if (body.kind === 'text') return body.text
  if (body.kind !== 'multipart') return undefined
  // What sends it knows no other.
  const form = new OwnFormData() as unknown as FormData
  for (const { name, text, file } of body.parts) {
    // A file part carries its name and type, but no bytes.
    if (file) form.append(name, new Blob([], { type: file.type }), file.name)
    else form.append(name, text)
  }
  return form
}
