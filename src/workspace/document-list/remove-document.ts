import { useDocumentStore } from '../../documents/use-document-store'
import { firstOpen } from '../../documents/workspace-document'
import { i18n } from '../../locales/i18n'
import { setHostedLink } from '../../reference/docs-tool/hosting/hosted-links'
import { useScratchRequestStore } from '../../request/scratch-request-store'
import { appToaster } from '../../ui-kit/app-toaster'

/** Takes a document out of the list, with its quick requests and the link to where it is published. */
export async function removeDocument(id: string): Promise<void> {
  const isRemoved = await useDocumentStore.getState().remove(id)
  if (!isRemoved) return
  useScratchRequestStore.getState().clearDocument(id)
  setHostedLink(id)
}

/** One that stands in no file is only out of sight at first, for as long as the offer to take it back. */
export function removeUnsavedDocument(id: string): void {
  const { getState, setState } = useDocumentStore
  const documents = getState().documents.map((each) => (each.id === id ? { ...each, closed: true } : each))
  const { activeId } = getState()
  setState({ documents, activeId: activeId === id ? firstOpen(documents) : activeId })
  const isGone = () => getState().documents.find((document) => document.id === id)?.closed !== false
  appToaster.create({
    type: 'info',
    title: i18n.t('shell.delete.removed', { name: documents.find((document) => document.id === id)?.name }),
    closable: true,
    action: { label: i18n.t('common.undo'), onClick: () => void getState().select(id) },
    onStatusChange: ({ status }) => {
      if (status === 'unmounted' && isGone()) void removeDocument(id)
    },
  })
}
