import { FormData as OwnFormData } from 'undici'
import type { ProtocolResponse } from '../../bridge/services/protocol'
import { longestAnswer } from '../../openapi/judge/verdict'
import type { Outgoing, OutgoingBody } from '../../snippets/outgoing'
import { openFetch } from '../network/open-fetch'
import { readText } from '../network/read-text'

const patienceMs = 30_000

/** Sends requests, those to one server over the same connection. */
export class Sender {
  readonly #roads = new Map<string, ReturnType<typeof openFetch>>()

  /** Redirects are answers of their own: the document describes them. */
  async send({ method, url, headers, body }: Outgoing): Promise<ProtocolResponse> {
    const started = performance.now()
    const { fetch } = await this.#roadTo(new URL(url))
    const response = await fetch(url, {
      method,
      headers: headers.map(([name, value]) => [name, value]),
      body: bodyOf(body),
      redirect: 'manual',
      signal: AbortSignal.timeout(patienceMs),
    })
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
  }

  close(): void {
    for (const road of this.#roads.values()) void road.then(({ close }) => close())
  }

  #roadTo(url: URL): ReturnType<typeof openFetch> {
    const known = this.#roads.get(url.origin)
    const road = known ?? openFetch(url, { proxy: { mode: 'system' } })
    this.#roads.set(url.origin, road)
    return road
  }
}

function bodyOf(body: OutgoingBody): string | FormData | undefined {
  if (body.kind === 'text') return body.text
  if (body.kind !== 'multipart') return undefined
  // What sends it knows no other.
  const form = new OwnFormData() as unknown as FormData
  for (const { name, text, file } of body.parts) {
    if (file) form.append(name, new Blob([], { type: file.type }), file.name)
    else form.append(name, text)
  }
  return form
}
