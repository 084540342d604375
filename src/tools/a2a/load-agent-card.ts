import { isRecord, type JsonObject } from '../../base/record'
import { tryJson } from '../../base/try-json'
import { assertTree } from '../../openapi/tree-limits'
import { askPublicly } from '../../platform/ask-publicly'

const mostBytes = 1024 * 1024
const tooLarge = 'Agent Card exceeds 1 MiB.'

/** Fetches what an agent says of itself in public. Nothing of the user's goes along, and no redirect is followed. */
export async function loadAgentCard(address: URL, signal: AbortSignal): Promise<JsonObject> {
  if (!/^https?:$/.test(address.protocol) || address.username || address.password) {
    throw new Error('Agent Card URL must use HTTP or HTTPS without embedded credentials.')
  }
  const text = await (window.protocolApi ? fromHost(address, signal) : fromBrowser(address, signal))
  const card: unknown = tryJson(text)
  if (!isRecord(card) || typeof card.name !== 'string' || !Array.isArray(card.skills)) {
    throw new Error('Invalid Agent Card.')
  }
  // Whoever answers here may want to hold up the window.
  assertTree(card)
  return card
}

async function fromHost(address: URL, signal: AbortSignal): Promise<string> {
  const aborted = new Error('Agent Card request aborted.')
  if (signal.aborted) throw aborted
  const limits = { timeoutMs: 15_000, maxResponseSize: mostBytes }
  const answer = await askPublicly(address, { accept: 'application/json', ...limits }, signal)
  if (signal.aborted) throw aborted
  if (!answer.success) {
    const isTooLarge = answer.result.error.code === 'maxResponseSize'
    throw new Error(isTooLarge ? tooLarge : answer.error || 'Agent Card request failed.')
  }
  const { status, body } = answer.result.response
  checkStatus(status)
  return body
}

async function fromBrowser(address: URL, signal: AbortSignal): Promise<string> {
  const response = await fetch(address, {
    signal,
    credentials: 'omit',
    redirect: 'error',
    headers: { Accept: 'application/json' },
  })
  checkStatus(response.status)
  if (!response.body) throw new Error('Agent Card response is empty.')
  let size = 0
  const counted = new TransformStream<Uint8Array<ArrayBuffer>, Uint8Array<ArrayBuffer>>({
    transform(bytes, next) {
      size += bytes.length
      if (size > mostBytes) next.error(new Error(tooLarge))
      else next.enqueue(bytes)
    },
  })
  return new Response(response.body.pipeThrough(counted)).text()
}

function checkStatus(status: number): void {
  if (status < 200 || status > 299) throw new Error(`Agent Card: HTTP ${status}`)
}
