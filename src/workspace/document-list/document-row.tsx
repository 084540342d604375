/*
 * Draws one document of the list with its buttons for expanding, selecting, pinning and the menu.
 * What it shows is read from the document store by id, and selecting and pinning go back to that
 * store, whereas expansion belongs to the list and arrives through props. A right click and the
 * dots button open the same menu at different points.
 */
import type { CSSProperties } from 'react'
import { useTranslation } from 'react-i18next'
import { useShallow } from 'zustand/react/shallow'
import { folderThatTells } from '../../documents/folder-that-tells'
import { useDocumentStore } from '../../documents/use-document-store'
import { IconButton } from '../../ui-kit/icon-button'
import { ChevronRight, Ellipsis, FileText, Pin } from '../../ui-kit/icons'
import type { OpenRowMenu } from './use-row-menu'

/** What every row of the list gets for its place. */
export interface RowPlace {
  style: CSSProperties
  /**
   * 0 in the one row that Tab stops at, -1 in the others.
   */
  tabIndex: number
  /**
   * Sits on the list item and hears the focus of its buttons too, since React's focus events
   * bubble.
   */
  onFocus: () => void
  openMenu: OpenRowMenu
}

interface DocumentRowProps extends RowPlace {
  documentId: string
  isExpanded: boolean
  onToggle: () => void
}

/**
 * The tab index is taken out of the place because it belongs on the buttons; only style and
 * onFocus reach the list item. The toggle stays at -1, as the arrow keys of the list do its work.
 */
export function DocumentRow({
  documentId,
  isExpanded,
  onToggle,
  openMenu,
  tabIndex,
  ...place
}: DocumentRowProps) {
  const { t } = useTranslation()
  const { select, togglePin } = useDocumentStore.getState()
  const isActive = useDocumentStore((state) => state.activeId === documentId)
  const { name, path, pinned, dirty, folder } = useDocumentStore(
    useShallow(({ documents }) => {
      // A document that has just left the list gives an empty name instead of an error. The folder
      // is worked out from all documents, so a change to another one can alter this row.
      const { name = '', path, pinned, dirty } = documents.find(({ id }) => id === documentId) ?? {}
      return { name, path, pinned, dirty, folder: folderThatTells(documents, documentId) }
    }),
  )
  return (
    <li
      {...place}
      data-active={isActive}
      onContextMenu={(event) => {
        event.preventDefault()
        openMenu({ documentId, x: event.clientX, y: event.clientY })
      }}
    >
      <button
        type="button"
        className="kr-list-toggle"
        tabIndex={-1}
        aria-expanded={isExpanded}
        aria-label={t(isExpanded ? 'schemaTree.collapseField' : 'schemaTree.expandField', { name })}
        onClick={onToggle}
      >
        <ChevronRight className="kr-directional" />
      </button>
      <button
        type="button"
        className="kr-list-main"
        tabIndex={tabIndex}
        aria-current={isActive}
        title={path ?? name}
        onClick={() => void select(documentId)}
      >
        <FileText />
        <span>
          {name}
          {dirty && <i className="kr-unsaved"> •</i>}
          {folder && <small>{folder}</small>}
        </span>
      </button>
      <IconButton
        icon={<Pin />}
        label={t(pinned ? 'shell.sidebar.unpin' : 'shell.sidebar.pin')}
        tabIndex={tabIndex}
        data-pinned={pinned}
        onClick={() => togglePin(documentId)}
      />
      <IconButton
        icon={<Ellipsis />}
        label={t('shell.sidebar.rowActionsAria', { name })}
        aria-haspopup="menu"
        tabIndex={tabIndex}
        onClick={({ currentTarget }) => {
          const { right, top } = currentTarget.getBoundingClientRect()
          openMenu({ documentId, x: right - 2, y: top })
        }}
      />
    </li>
  )
}
