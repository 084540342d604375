import { granted } from '../../../bridge/answers'
import { exchangeWithCloud } from '../../../bridge/cloud/exchange'
import { type HostedDocumentLink, parseHostedDocumentLink } from '../../../bridge/cloud/hosted-document-link'
import type { WithLongText } from '../../../bridge/long-text'
import type { CloudHostingRequest } from '../../../bridge/services/cloud-hosting'
import { cloudOrigin } from './cloud-address'
import { setHostedLink, useHostedLinks } from './hosted-links'

/** Ends the publication of a document, whether or not it is the active one. */
export async function takeBackDocument(id: string, name: string, signal: AbortSignal): Promise<void> {
  const existing = useHostedLinks.getState()[id]
  await requestCloudHosting(async () => ({ name, text: '', existing, action: 'unpublish' }), signal)
  setHostedLink(id)
}

/** Publishes a document or takes it back. */
export async function requestCloudHosting(
  prepare: () => Promise<WithLongText<CloudHostingRequest, 'text'>>,
  signal: AbortSignal,
): Promise<HostedDocumentLink> {
  const host = window.cloudHostingApi
  if (!host) {
    if (!cloudOrigin()) throw new Error('docs.hosting.notSetUp')
    const prepareWhole = async () => {
      const { text, ...request } = await prepare()
      return { ...request, text: typeof text === 'string' ? text : JSON.parse(await text.text()) }
    }
    return exchangeWithCloud(cloudOrigin(), prepareWhole, signal)
  }
  const request = await prepare()
  signal.throwIfAborted()
  const cancel = () => void host.cancel().catch(() => {})
  signal.addEventListener('abort', cancel, { once: true })
  try {
    const answer = await host.start(request)
    signal.throwIfAborted()
    const link = parseHostedDocumentLink(granted(answer, 'docs.hosting.invalidResult').link)
    if (!link) throw new Error('docs.hosting.invalidResult')
    return link
  } finally {
    signal.removeEventListener('abort', cancel)
  }
}
