/*
 * Offers the documents that aren't closed in a menu and passes the chosen id to the store's
 * `select`. Ids and names come from the store as two parallel lists, both built through
 * `openDocuments`, so an id and its name share an index.
 */
import { useTranslation } from 'react-i18next'
import { useShallow } from 'zustand/shallow'
import { DocumentMenu } from './document-menu'
import { folderThatTells } from './folder-that-tells'
import { useDocumentStore } from './use-document-store'

/** Picks the active document among the open ones. */
export function WorkspaceDocumentSelect() {
  const { t } = useTranslation()
  const activeId = useDocumentStore((state) => state.activeId)
  const select = useDocumentStore((state) => state.select)
  // Plain texts compare equal while the user types into a document.
  const ids = useDocumentStore(useShallow((state) => openDocuments(state).map(({ id }) => id)))
  const names = useDocumentStore(
    useShallow((state) =>
      openDocuments(state).map(({ id, name }) => {
        // The whole list goes in, closed documents included. A folder `shop` gives `pets.yaml ·
        // shop`.
        const folder = folderThatTells(state.documents, id)
        return folder ? `${name} · ${folder}` : name
      }),
    ),
  )
  // Stands after all hooks, so that their order stays the same when the last document closes.
  if (ids.length === 0) return null

  return (
    <DocumentMenu
      label={t('shell.sidebar.currentDocument')}
      documents={ids.map((id, index) => ({ id, name: names[index]! }))}
      chosenId={activeId ?? undefined}
      onSelect={select}
    />
  )
}

const openDocuments = ({ documents }: ReturnType<typeof useDocumentStore.getState>) =>
  documents.filter(({ closed }) => !closed)
