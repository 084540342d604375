/*
 * Removes a document but puts off the final deletion until its notice is gone. The variables leave
 * their store at once and are held here, while chat sessions and records stay where they are. Undo
 * puts the document back, and a store subscription returns the variables as soon as the id is
 * listed again, whether through undo or by opening the file. If neither happens, the unmounted
 * notice ends the subscription and deletes the rest.
 */
import { errorText } from '../../base/error-text'
import { flushEdits } from '../../base/held-edits'
import { granted } from '../../bridge/answers'
import { deleteChatSession } from '../../chat/history/chat-sessions'
import { conversationsOf, useConversationStore } from '../../chat/history/conversation-store'
import { documentRecords } from '../../documents/records/document-records'
import { useDocumentStore } from '../../documents/use-document-store'
import { useVariablesStore } from '../../documents/variables/variables-store'
import { mergeDocumentRecord, type WorkspaceDocument } from '../../documents/workspace-document'
import { workspaceHost } from '../../documents/workspace-host'
import { i18n } from '../../locales/i18n'
import { homeOfDocument, type Variable } from '../../request/model/variables'
import { appToaster } from '../../ui-kit/app-toaster'

const isListed = (id: string) => useDocumentStore.getState().documents.some((document) => document.id === id)

/** Takes a document out of the list with all that belongs to it. It comes back for as long as the notice offers that. */
export async function removeDocument(id: string): Promise<void> {
  // Has to come before the document is read, or undo would bring back a text without the last
  // letters.
  flushEdits()
  const { documents, remove } = useDocumentStore.getState()
  // Place and document are noted before the removal, because afterwards the list no longer has
  // them.
  const place = documents.findIndex((document) => document.id === id)
  const document = documents[place]
  // An unknown id or a declined removal ends here, with no variables taken and no notice.
  if (!document || !(await remove(id))) return
  const variables = takeVariables(id)
  let isKept = false
  // Its file may also be opened again while the notice stands.
  const stopWaiting = useDocumentStore.subscribe(() => {
    if (!isListed(id)) return
    // Unsubscribes first, so that later changes of the store cannot append the variables a second
    // time.
    stopWaiting()
    isKept = true
    giveBackVariables(variables)
  })
  appToaster.create({
    type: 'info',
    title: i18n.t('shell.delete.removed', { name: document.name }),
    closable: true,
    action: {
      label: i18n.t('common.undo'),
      onClick: () => {
        // Set before the host is asked, since the notice may unmount while the answer is pending
        // and would then delete the records.
        isKept = true
        void takeBack(document, place)
      },
    },
    onStatusChange: ({ status }) => {
      if (status !== 'unmounted' || isKept) return
      stopWaiting()
      void forget(id)
    },
  })
}

/** Takes those of a document out of the list of all: they may be tokens. */
function takeVariables(documentId: string): Variable[] {
  const { variables, setVariables } = useVariablesStore.getState()
  const home = homeOfDocument(documentId)
  const own = variables.filter(({ serverId }) => serverId === home)
  if (own.length > 0) setVariables(variables.filter((variable) => !own.includes(variable)))
  return own
}

function giveBackVariables(own: readonly Variable[]) {
  const { variables, setVariables } = useVariablesStore.getState()
  // Appends to what is there now, so variables added in the meantime stay.
  if (own.length > 0) setVariables([...variables, ...own])
}

async function takeBack(document: WorkspaceDocument, place: number): Promise<void> {
  const { getState, setState } = useDocumentStore
  try {
    const host = workspaceHost()
    const known = host && granted(await host.createDocument({ id: document.id })).document
    // A record with a path from the host is merged with the removed copy; otherwise the copy
    // itself returns, marked as not closed.
    const restored = known?.path ? mergeDocumentRecord(known, document, true) : { ...document, closed: false }
    // Checked only after the host has answered, as the file may have been opened meanwhile. Place
    // 1 in cats, dogs gives cats, pets, dogs; a place past the end appends.
    if (!isListed(document.id))
      setState(({ documents }) => ({ documents: documents.toSpliced(place, 0, restored) }))
    await getState().select(document.id)
  } catch (error) {
    // The click does not wait for this function, so a failure is shown through the store's error.
    setState({ error: errorText(error), errorCode: null })
  }
}

async function forget(id: string): Promise<void> {
  for (const conversation of conversationsOf(useConversationStore.getState(), id).ids)
    deleteChatSession(conversation)
  // What could not be deleted now is deleted at the next start.
  await documentRecords.forget(id).catch((error) => console.error('[documents] not all was deleted:', error))
}
