import { newId } from '../base/id'

interface Wanted {
  /** The media types, as the header lists them. */
  accept: string
  timeoutMs: number
  /** In bytes. */
  maxResponseSize: number
}

/**
 * Asks a server of the web through the host: to a page most of them answer nothing. Nothing of the user's goes along,
 * and no redirect is followed. The signal ends the request.
 */
export async function askPublicly(url: URL, { accept, ...limits }: Wanted, signal: AbortSignal) {
  const sessionId = newId()
  const stop = () => void window.sessionApi?.close(sessionId).catch(() => {})
  signal.addEventListener('abort', stop)
  try {
    return await window.protocolApi!.send({
      spec: {
        openapi: '3.2.0',
        info: { title: 'Public document', version: '1' },
        paths: { [url.pathname]: { get: { responses: { 200: { description: 'The document' } } } } },
      },
      target: { path: url.pathname, method: 'GET' },
      serverUrl: url.origin,
      sessionId,
      // An empty query would leave its "?" in the address.
      values: { ...(url.search && { querystring: url.search.slice(1) }), header: { Accept: accept } },
      auth: { type: 'none' },
      runner: { requester: { followRedirects: false, disableCookies: true } },
      ...limits,
    })
  } finally {
    signal.removeEventListener('abort', stop)
  }
}
