/*
 * Builds the context menu of a row in the document list, together with the dialogs its items lead
 * to. The caller places `menu` once and calls `openMenu` with a document, perhaps a conversation,
 * and a position. One state says what the menu is about and another which single surface is shown,
 * so choosing an item such as rename swaps the menu for a dialog about the same target. Commands
 * read the stores at the moment they run.
 */
import { type ReactNode, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { useConversationStore } from '../../chat/history/conversation-store'
import { showConversation } from '../../chat/show-conversation'
import { downloadDocument } from '../../documents/download-document'
import { canUpgrade, upgradeDocument } from '../../documents/upgrade/upgrade-document'
import { useDocumentLocation } from '../../documents/use-document-location'
import { useDocumentStore } from '../../documents/use-document-store'
import { NameDialog } from '../../platform/name-dialog'
import { ConfirmActionDialog } from '../../ui-kit/confirm-action-dialog'
import { ContextMenu, type ContextMenuItem } from '../../ui-kit/context-menu'
import {
  ArrowUpRight,
  ArrowUpToLine,
  Download,
  FolderOpen,
  MessageSquarePlus,
  Pencil,
  Pin,
  PinOff,
  SquareTerminal,
  Trash2,
} from '../../ui-kit/icons'
import { RemoveDocumentDialog } from './remove-document-dialog'

export interface RowMenuTarget {
  documentId: string
  /** Given: the menu is about this conversation of the document. */
  conversationId?: string
  /**
   * Where the menu opens; handed to the context menu as it is.
   */
  x: number
  y: number
}

export type OpenRowMenu = (target: RowMenuTarget) => void

/** What can be done with a document or a conversation of the list; `menu` has its place anywhere in the page. */
export function useRowMenu(): { openMenu: OpenRowMenu; menu: ReactNode } {
  const { t } = useTranslation()
  const location = useDocumentLocation()
  // Closing leaves the target in place, since only `shown` changes. The dialogs need that: they
  // open after the menu has gone and still act on its document. The empty id stands until the
  // first `openMenu`.
  const [target, setTarget] = useState<RowMenuTarget>({ documentId: '', x: 0, y: 0 })
  // One value instead of four flags, so the menu and a dialog, or two dialogs, can't be open
  // together. Null means that nothing is shown.
  const [shown, setShown] = useState<'menu' | 'rename' | 'remove' | 'deleteConversation' | null>(null)
  const { documentId, conversationId } = target
  // The selector yields a string, so edits elsewhere in the store cause no render here as long as
  // the name stays the same. A document that isn't in the list gives an empty name.
  const name = useDocumentStore((state) => state.documents.find(({ id }) => id === documentId)?.name ?? '')
  const close = () => setShown(null)

  // Called during render, and only while the menu is shown for a document without a conversation.
  // It takes a snapshot of the store instead of subscribing, so the pin label and the upgrade item
  // are as of the last render. The local `document` hides the global one in here.
  function documentItems(): ContextMenuItem[] {
    const { documents, select, togglePin } = useDocumentStore.getState()
    const document = documents.find(({ id }) => id === documentId)
    const isPinned = document?.pinned
    // Spread into the items that need a file location. They stay visible but disabled where the
    // location isn't supported, and outside the desktop app a title says why.
    const onDisk = {
      disabled: !location.isLocationSupported(documentId),
      title: location.desktop ? undefined : t('shell.sidebar.desktopOnly'),
    }
    return [
      {
        label: t('shell.sidebar.newConversation'),
        icon: <MessageSquarePlus />,
        // The conversation is created first, as its result is what gets shown.
        onSelect: () => showConversation(documentId, useConversationStore.getState().create(documentId)),
      },
      {
        label: t(isPinned ? 'shell.sidebar.unpin' : 'shell.sidebar.pin'),
        icon: isPinned ? <PinOff /> : <Pin />,
        onSelect: () => togglePin(documentId),
      },
      { label: t('shell.sidebar.rename'), icon: <Pencil />, onSelect: () => setShown('rename') },
      { label: t('shell.sidebar.open'), icon: <ArrowUpRight />, onSelect: () => void select(documentId) },
      ...(document && canUpgrade(document)
        ? [
            {
              label: t('shell.sidebar.upgrade'),
              icon: <ArrowUpToLine />,
              onSelect: () => void upgradeDocument(documentId),
            },
          ]
        : []),
      {
        label: t('shell.sidebar.openInTerminal'),
        icon: <SquareTerminal />,
        ...onDisk,
        onSelect: () => void location.openInTerminal(documentId),
      },
      location.canReveal
        ? {
            label: t('shell.sidebar.reveal'),
            icon: <FolderOpen />,
            ...onDisk,
            onSelect: () => void location.revealDocument(documentId),
          }
        : {
            label: t('shell.sidebar.download'),
            icon: <Download />,
            onSelect: () => void downloadDocument(documentId),
          },
      {
        label: t('shell.sidebar.delete'),
        icon: <Trash2 />,
        danger: true,
        separator: true,
        onSelect: () => setShown('remove'),
      },
    ]
  }

  // A conversation's menu holds nothing that concerns the whole document. Its one item opens a
  // confirmation and deletes nothing by itself.
  const conversationItems = (): ContextMenuItem[] => [
    {
      label: t('shell.sidebar.deleteConversation'),
      icon: <Trash2 />,
      danger: true,
      onSelect: () => setShown('deleteConversation'),
    },
  ]

  // All surfaces stay mounted and are switched by `open`. The items are built only while the menu
  // is shown; otherwise the list is empty. After a removal the row that was clicked may be gone,
  // so both deletion dialogs get `currentRow`, a function that looks up the place for the focus
  // when it is called.
  const menu = (
    <>
      <ContextMenu
        open={shown === 'menu'}
        onOpenChange={(open) => !open && close()}
        x={target.x}
        y={target.y}
        items={shown !== 'menu' ? [] : conversationId ? conversationItems() : documentItems()}
        ariaLabel={conversationId ? t('shell.sidebar.conversationActions') : name}
      />
      <NameDialog
        open={shown === 'rename'}
        title={t('shell.rename.title')}
        description={t('shell.rename.description')}
        label={t('shell.rename.nameAria')}
        initialName={name}
        onCancel={close}
        onSubmit={(newName) => {
          useDocumentStore.getState().rename(documentId, newName)
          close()
        }}
      />
      <RemoveDocumentDialog
        open={shown === 'remove'}
        documentId={documentId}
        onClose={close}
        finalFocusEl={currentRow}
      />
      <ConfirmActionDialog
        open={shown === 'deleteConversation'}
        title={t('shell.sidebar.deleteConversation')}
        description={t('shell.sidebar.deleteConversationDescription')}
        confirmLabel={t('shell.sidebar.delete')}
        onClose={close}
        finalFocusEl={currentRow}
        onConfirm={() => {
          // The id is optional in the target, so the check is needed before the store is called,
          // even though this dialog is reached only from a conversation's menu.
          if (conversationId) useConversationStore.getState().remove(documentId, conversationId)
          close()
        }}
      />
    </>
  )
  return {
    // Sets the target along with the surface, so opening the menu on a second row replaces the
    // first target as a whole: a conversation id from before doesn't linger.
    openMenu(next) {
      setTarget(next)
      setShown('menu')
    },
    menu,
  }
}

/** The row or monogram that stands for the list when the focus comes into it. */
const currentRow = () =>
  document.querySelector<HTMLElement>(
    '.kr-document-rows .kr-list-main[tabindex="0"], .kr-document-rail [aria-current="true"]',
  )
