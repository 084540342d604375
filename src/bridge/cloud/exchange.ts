import { newId } from '../../base/id'
import type { CloudHostingRequest } from '../services/cloud-hosting'
import { type HostedDocumentLink, parseHostedDocumentLink } from './hosted-document-link'

const pollMs = 500
const patienceMs = 600_000

interface Endings {
  /** Counts only until Cloud has the document: from then on its window alone knows whether it is published. */
  canceled: AbortSignal
  /** Nobody is left to hear the answer. */
  gone?: AbortSignal
}

/**
 * Opens Cloud's import page, where the user signs in, and hands it a document. Call it right after a click: later the
 * browser opens no window, so the document is prepared only then.
 */
export async function exchangeWithCloud(
  cloudOrigin: string,
  prepare: () => Promise<CloudHostingRequest>,
  { canceled, gone }: Endings,
): Promise<HostedDocumentLink> {
  canceled.throwIfAborted()
  const nonce = newId()
  const address = new URL('/cloud/import-client', cloudOrigin)
  address.search = String(new URLSearchParams({ origin: location.origin, nonce }))
  const opened = window.open(address, `korrindal-cloud-${nonce}`, 'popup,width=760,height=800')
  if (!opened) throw new Error('Please allow the Cloud window to open.')

  const request = prepare()
  const ended = new AbortController()
  const { signal } = ended
  let isHandedOver = false
  return new Promise<HostedDocumentLink>((resolve, reject) => {
    /** Closed, the window can publish nothing that we would not hear of. */
    const leave = (reason: unknown) => {
      opened.close()
      reject(reason)
    }
    const giveUp = (reason: unknown) => {
      if (!isHandedOver) leave(reason)
    }

    async function receive({ origin, source, data }: MessageEvent) {
      // Any page may post to this one.
      if (origin !== address.origin || source !== opened || data?.nonce !== nonce) return
      if (data.type === 'korrindal:cloud-ready') {
        const { name, text, existing, action } = await request
        if (signal.aborted) return
        const message = { type: 'korrindal:cloud-document', nonce, name, text, existing, action }
        opened!.postMessage(message, address.origin)
        isHandedOver = true
      } else if (data.type === 'korrindal:cloud-result') {
        const link = parseHostedDocumentLink(data.link)
        if (link) resolve(link)
        else reject(new Error('docs.hosting.invalidResult'))
      }
    }
    window.addEventListener('message', (event) => void receive(event).catch(giveUp), { signal })
    window.addEventListener('pagehide', () => opened.close(), { signal })
    request.catch(giveUp)
    canceled.addEventListener('abort', () => giveUp(canceled.reason), { signal })
    gone?.addEventListener('abort', () => leave(gone.reason), { signal })

    const poll = setInterval(() => {
      if (opened.closed) reject(new Error(isHandedOver ? closedWithDocument : closedBefore))
    }, pollMs)
    const patience = setTimeout(
      () => giveUp(new Error('Cloud hosting did not respond. Please retry.')),
      patienceMs,
    )
    signal.addEventListener('abort', () => {
      clearInterval(poll)
      clearTimeout(patience)
    })
  }).finally(() => ended.abort())
}

const closedBefore = 'Cloud window closed before hosting completed.'
const closedWithDocument =
  'Cloud window closed before hosting completed. If you had agreed there, look in Cloud whether the document is public.'
