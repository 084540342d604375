import { setTimeout } from 'node:timers/promises'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js'
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js'
import { version } from '../../../../package.json'
import { holdLargeIntegers, releaseLargeIntegers } from '../../../base/large-integers'
import type { TextMap } from '../../../bridge/answers'
import type { Routed } from '../../../request/model/transport-options'
import { onAbort } from '../../abort-signals'
import { openFetch } from '../../network/open-fetch'

/** How long a server may take to hear that a session is over. */
const farewellMs = 1000
const mostOfRefusal = 500

/** Shakes hands over a transport. Ends with the signal. */
export async function connectMcp(transport: Transport, closed: AbortSignal): Promise<Client> {
  const client = new Client({ name: 'Korrindal', version })
  onAbort(closed, async () => {
    if (transport instanceof StreamableHTTPClientTransport) {
      const told = transport.terminateSession().catch(() => {})
      await Promise.race([told, setTimeout(farewellMs, undefined, { ref: false })])
    }
    await client.close()
  })
  // What is closed already must not start a program.
  closed.throwIfAborted()
  await client.connect(transport)
  return client
}

interface HttpServer extends Routed<object> {
  endpoint?: string
  headers?: TextMap
  /** Bytes of one message. */
  maxResponseSize?: number
  /** Large integers come as `holdLargeIntegers` gives them. */
  holdsIntegers?: boolean
}

export async function httpTransport({
  endpoint = '',
  headers,
  network,
  maxResponseSize = Number.POSITIVE_INFINITY,
  holdsIntegers = false,
}: HttpServer): Promise<StreamableHTTPClientTransport> {
  const url = new URL(endpoint)
  const way = await openFetch(url, network)
  const transport = new StreamableHTTPClientTransport(url, {
    requestInit: { headers },
    async fetch(target, init) {
      const body = typeof init?.body === 'string' ? releaseLargeIntegers(init.body) : init?.body
      const response = limited(await way.fetch(target, { ...init, body }), maxResponseSize)
      if (init?.method !== 'POST' || response.status < 400)
        return holdsIntegers ? withHeldIntegers(response) : response
      // The library would leave out the status, which is often all that a refusal says.
      const { status, statusText } = response
      const text = (await response.text()).slice(0, mostOfRefusal)
      throw new Error(`The server answered HTTP ${status} ${statusText}${text && `: ${text}`}`)
    },
  })
  transport.onclose = way.close
  return transport
}

/** Breaks off an answer with a message that is too large. In a stream each message has a line of its own. */
function limited(response: Response, maxBytes: number): Response {
  if (!response.body) return response
  const isStream = response.headers.get('content-type')?.startsWith('text/event-stream')
  let size = 0
  const limit = new TransformStream<Uint8Array, Uint8Array>({
    transform(chunk, controller) {
      const lineEnd = isStream ? chunk.lastIndexOf(0x0a) : -1
      size = lineEnd < 0 ? size + chunk.length : chunk.length - lineEnd - 1
      if (size > maxBytes) controller.error(new Error('Maximum response size reached'))
      else controller.enqueue(chunk)
    },
  })
  return new Response(response.body.pipeThrough(limit), response)
}

function withHeldIntegers(response: Response): Response {
  if (!response.body) return response
  // What JSON a line holds is whole: no text or number goes on in the next.
  let last = ''
  const held = (line: string) => (line.startsWith('id:') ? line : holdLargeIntegers(line))
  const lines = new TransformStream<string, string>({
    transform(text, controller) {
      const all = (last + text).split(/(?<=[\r\n])/)
      last = /[\r\n]$/.test(all.at(-1)!) ? '' : all.pop()!
      controller.enqueue(all.map(held).join(''))
    },
    flush: (controller) => controller.enqueue(held(last)),
  })
  const text = response.body.pipeThrough(new TextDecoderStream() as never).pipeThrough(lines)
  return new Response(text.pipeThrough(new TextEncoderStream()), response)
}
