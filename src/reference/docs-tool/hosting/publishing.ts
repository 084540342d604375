import { create } from 'zustand'
import { errorText } from '../../../base/error-text'
import { flushEdits } from '../../../base/held-edits'
import type { HostedDocumentLink } from '../../../bridge/cloud/hosted-document-link'
import type { CloudHostingRequest } from '../../../bridge/services/cloud-hosting'
import { getActiveSpec } from '../../../documents/active-document/active-spec'
import { textWithFiles } from '../../../documents/read-document'
import { bootstrapWorkspace, useDocumentStore } from '../../../documents/use-document-store'
import { i18n } from '../../../locales/i18n'
import { appToaster } from '../../../ui-kit/app-toaster'
import { setHostedLink, useHostedLinks } from './hosted-links'
import { heardFromHost, requestCloudHosting } from './request-cloud-hosting'

/** How it goes with a document in Cloud. */
export interface Publishing {
  isWaiting: boolean
  /** What was last done, and what went wrong. */
  status: string
  error: string
}

const idle: Publishing = { isWaiting: false, status: '', error: '' }

/** By the id of the document. Leaving its screen, or the document itself, ends nothing: what is public must be known. */
const usePublishings = create<Record<string, Publishing>>()(() => ({}))

export const usePublishing = (id: string | null): Publishing =>
  usePublishings((all) => (id !== null && all[id]) || idle)

export const tellPublishing = (id: string, said: Partial<Publishing>): void =>
  usePublishings.setState((all) => ({ [id]: { ...idle, ...all[id], ...said } }))

/** Those under way, at most one for each document: two would make two public copies. */
const runs = new Map<string, AbortController>()

type Action = CloudHostingRequest['action']

async function follow(
  { id, name, action }: { id: string; name: string; action: Action },
  ask: (canceled: AbortSignal) => Promise<HostedDocumentLink>,
): Promise<void> {
  if (runs.has(id)) return
  const run = new AbortController()
  runs.set(id, run)
  tellPublishing(id, { isWaiting: true, status: i18n.t('docs.hosting.continue'), error: '' })
  try {
    const link = await ask(run.signal)
    const isPublic = action === 'publish'
    setHostedLink(id, isPublic ? link : undefined)
    tellPublishing(id, { status: i18n.t(isPublic ? 'docs.hosting.success' : 'docs.hosting.unpublished') })
    const isListed = useDocumentStore.getState().documents.some((document) => document.id === id)
    if (isPublic && !isListed) offerToTakeBack(id, name, link)
  } catch (reason) {
    const message = errorText(reason)
    tellPublishing(id, { status: '', error: message.startsWith('docs.') ? i18n.t(message) : message })
  }
  runs.delete(id)
  tellPublishing(id, { isWaiting: false })
}

/** Publishes a document, or brings what is published up to date. */
export async function publishDocument(id: string): Promise<void> {
  flushEdits()
  const document = useDocumentStore.getState().documents.find((document) => document.id === id)
  if (!document) return
  const name = document.name || 'API'
  await follow({ id, name, action: 'publish' }, async (canceled) => {
    const prepare = async () => {
      const { publishedText } = await import('../../export/run-docs-export')
      const text = await publishedText(await textWithFiles(id, document.value), canceled)
      return { name, text, existing: useHostedLinks.getState()[id], action: 'publish' as const }
    }
    // A text that can't be read fails here, before a window opens in vain.
    if (getActiveSpec().isBroken) await prepare()
    return requestCloudHosting(id, prepare, canceled)
  })
}

/** Ends the publication of a document, whether or not it is the active one. */
export const takeBackDocument = (
  id: string,
  name: string,
  existing = useHostedLinks.getState()[id],
): Promise<void> =>
  follow({ id, name, action: 'unpublish' }, (canceled) =>
    requestCloudHosting(id, async () => ({ name, text: '', existing, action: 'unpublish' }), canceled),
  )

export function cancelPublishing(id: string): void {
  // If Cloud has the document already, this is how it goes on.
  tellPublishing(id, { status: i18n.t('docs.hosting.closeWindow') })
  runs.get(id)?.abort(new DOMException('Canceled', 'AbortError'))
}

/** Nothing else shows a document that was removed while Cloud was asked. */
function offerToTakeBack(id: string, name: string, link: HostedDocumentLink): void {
  appToaster.create({
    type: 'info',
    title: i18n.t('docs.hosting.publishedRemoved', { name }),
    closable: true,
    duration: Number.POSITIVE_INFINITY,
    action: {
      label: i18n.t('docs.hosting.unpublish'),
      onClick: () => void takeBackDocument(id, name, link),
    },
  })
}

/** Hears of what was begun before the page was loaded anew. */
export async function resumePublishing(): Promise<void> {
  const host = window.cloudHostingApi
  const open = (await host?.listOpen()) ?? []
  if (open.length > 0) await bootstrapWorkspace()
  for (const { documentId, ...hosting } of open)
    void follow({ id: documentId, ...hosting }, (canceled) =>
      heardFromHost(documentId, host!.join(documentId), canceled),
    )
}
