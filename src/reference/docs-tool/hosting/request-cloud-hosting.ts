import { granted } from '../../../bridge/answers'
import { exchangeWithCloud } from '../../../bridge/cloud/exchange'
import { type HostedDocumentLink, parseHostedDocumentLink } from '../../../bridge/cloud/hosted-document-link'
import type { WithLongText } from '../../../bridge/long-text'
import type { CloudHostingRequest, CloudHostingRequests } from '../../../bridge/services/cloud-hosting'
import { cloudOrigin } from './cloud-address'

type Prepare = () => Promise<WithLongText<CloudHostingRequest, 'text'>>

/**
 * Publishes a document or takes it back. Once Cloud has the document, `canceled` ends nothing any more: it settles when
 * Cloud has answered or its window is closed.
 */
export async function requestCloudHosting(
  documentId: string,
  prepare: Prepare,
  canceled: AbortSignal,
): Promise<HostedDocumentLink> {
  const host = window.cloudHostingApi
  if (!host) return requestFromTab(prepare, canceled)
  const request = await prepare()
  canceled.throwIfAborted()
  return heardFromHost(documentId, host.start(documentId, request), canceled)
}

/** The same from a page in the browser where the user is signed in to Cloud. */
export async function requestFromTab(prepare: Prepare, canceled: AbortSignal): Promise<HostedDocumentLink> {
  if (!cloudOrigin()) throw new Error('docs.hosting.notSetUp')
  const prepareWhole = async () => {
    const { text, ...request } = await prepare()
    return { ...request, text: typeof text === 'string' ? text : JSON.parse(await text.text()) }
  }
  return exchangeWithCloud(cloudOrigin(), prepareWhole, { canceled })
}

/** What the host will say of a document that Cloud is being asked about. */
export async function heardFromHost(
  documentId: string,
  answer: Promise<ReturnType<CloudHostingRequests['cloud-hosting:start']>>,
  canceled: AbortSignal,
): Promise<HostedDocumentLink> {
  const cancel = () => void window.cloudHostingApi!.cancel(documentId).catch(() => {})
  canceled.addEventListener('abort', cancel, { once: true })
  try {
    const link = parseHostedDocumentLink(granted(await answer, 'docs.hosting.invalidResult').link)
    if (!link) throw new Error('docs.hosting.invalidResult')
    return link
  } finally {
    canceled.removeEventListener('abort', cancel)
  }
}
