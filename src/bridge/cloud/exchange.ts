import { newId } from '../../base/id'
import type { CloudHostingRequest } from '../services/cloud-hosting'
import { type HostedDocumentLink, parseHostedDocumentLink } from './hosted-document-link'

const pollMs = 500
const patienceMs = 600_000

/**
 * Opens Cloud's import page, where the user signs in, and hands it a document. Call it right after a click: later the
 * browser opens no window, so the document is prepared only then.
 */
export async function exchangeWithCloud(
  cloudOrigin: string,
  prepare: () => Promise<CloudHostingRequest>,
  signal: AbortSignal,
): Promise<HostedDocumentLink> {
  signal.throwIfAborted()
  const nonce = newId()
  const address = new URL('/cloud/import-client', cloudOrigin)
  address.search = String(new URLSearchParams({ origin: location.origin, nonce }))
  const opened = window.open(address, `korrindal-cloud-${nonce}`, 'popup,width=760,height=800')
  if (!opened) throw new Error('Please allow the Cloud window to open.')

  const request = prepare()
  const ended = new AbortController()
  return new Promise<HostedDocumentLink>((resolve, reject) => {
    const fail = (message: string) => reject(new Error(message))

    async function receive({ origin, source, data }: MessageEvent) {
      // Any page may post to this one.
      if (origin !== address.origin || source !== opened || data?.nonce !== nonce) return
      if (data.type === 'korrindal:cloud-ready') {
        const { name, text, existing, action } = await request
        if (ended.signal.aborted) return
        const message = { type: 'korrindal:cloud-document', nonce, name, text, existing, action }
        opened!.postMessage(message, address.origin)
      } else if (data.type === 'korrindal:cloud-result') {
        const link = parseHostedDocumentLink(data.link)
        if (link) resolve(link)
        else fail('docs.hosting.invalidResult')
      }
    }
    window.addEventListener('message', (event) => void receive(event).catch(reject), { signal: ended.signal })
    request.catch(reject)
    signal.addEventListener('abort', () => reject(signal.reason), { signal: ended.signal })

    const poll = setInterval(() => {
      if (opened.closed) fail('Cloud window closed before hosting completed.')
    }, pollMs)
    const patience = setTimeout(fail, patienceMs, 'Cloud hosting did not respond. Please retry.')
    ended.signal.addEventListener('abort', () => {
      clearInterval(poll)
      clearTimeout(patience)
    })
  }).finally(() => ended.abort())
}
