/*
 * Builds the sidebar: home and work mode on top, then a menu for adding documents, the documents
 * themselves and the foot. The listed documents are taken from the store, ordered with pinned ones
 * first and passed down as ids only, so the rail or the rows look up the details themselves. Both
 * forms share one row menu, and the collapsed flag decides which of them is mounted. Choosing an
 * addition runs the matching entry of a small table.
 */
import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import { useNavigate } from 'react-router'
import { useShallow } from 'zustand/react/shallow'
import { openFile } from '../../documents/import/open-file'
import { openImportDialog } from '../../documents/import/open-import-dialog'
import { openNewApiDialog } from '../../documents/new-api-dialog'
import { useDocumentStore } from '../../documents/use-document-store'
import { isListed } from '../../documents/workspace-document'
import { useCodeScanDialogOpenStore } from '../../platform/panels/code-scan-dialog-store'
import { useShortcutKeys } from '../../platform/shortcuts/use-shortcut-keys'
import { AppLogo } from '../../ui-kit/app-logo'
import { DropdownMenu } from '../../ui-kit/dropdown-menu'
import { IconButton } from '../../ui-kit/icon-button'
import { ClipboardPaste, FilePlus2, FolderCode, FolderOpen, Plus } from '../../ui-kit/icons'
import { SidebarFoot } from '../sidebar-foot'
import { WorkModeToggle } from '../work-mode-toggle'
import { DocumentRail } from './document-rail'
import { DocumentRows } from './document-rows'
import { inListOrder } from './list-rows'
import { useRowMenu } from './use-row-menu'
import './file-list.css'

export interface FileListProps {
  /** A rail of icons and monograms. */
  collapsed?: boolean
  /** Widens or narrows the list. In the rail it takes the place of the way home, which stands below as well. */
  toggle?: ReactNode
  /**
   * Handed on to the foot of the sidebar.
   */
  onSettings?: () => void
  /**
   * Handed on to the work mode toggle.
   */
  onDataModel?: () => void
}

/** The sidebar's content: ways to work, tools, and every document. */
export function FileList({ collapsed = false, toggle, onSettings, onDataModel }: FileListProps) {
  const { t } = useTranslation()
  const navigate = useNavigate()
  // The array is new at every call, but its ids are compared one by one, so typing in a document
  // does not draw the sidebar again; adding, removing or pinning does. With only b pinned, a, b, c
  // becomes b, a, c.
  const documentIds = useDocumentStore(
    useShallow(({ documents }) => inListOrder(documents.filter(isListed)).map(({ id }) => id)),
  )
  // One menu serves all rows: they get the function that opens it, and the element is rendered
  // once below them.
  const { openMenu, menu } = useRowMenu()
  const openKeys = useShortcutKeys('file.open')

  // The keys are the values of the menu items below. The cast in onSelect hides a mismatch from
  // the type checker, so a new item needs an entry here as well.
  const additions = {
    new: openNewApiDialog,
    open: openFile,
    import: openImportDialog,
    // Reads the store at the click, so the sidebar does not subscribe to the dialog's state.
    scan: () => useCodeScanDialogOpenStore.getState().setOpen(true),
  }
  return (
    <nav className="kr-file-list" aria-label={t('shell.sidebar.navAria')} data-collapsed={collapsed}>
      <div className="kr-file-list-head">
        {!(collapsed && toggle) && (
          <button
            type="button"
            className="kr-file-list-home"
            aria-label={t('start.home')}
            onClick={() => void navigate('/')}
          >
            <AppLogo />
            {!collapsed && 'Korrindal'}
          </button>
        )}
        {toggle}
      </div>
      <WorkModeToggle collapsed={collapsed} onDataModel={onDataModel} />
      <header>
        {!collapsed && <h2>{t('shell.sidebar.workspace')}</h2>}
        <DropdownMenu
          ariaLabel={t('shell.sidebar.addDocumentAria')}
          trigger={
            <IconButton
              icon={<Plus />}
              label={t('shell.sidebar.addDocumentAria')}
              title={t('shell.sidebar.addDocumentTitle')}
            />
          }
          items={[
            { value: 'new', label: t('shell.sidebar.newSpecification'), icon: <FilePlus2 /> },
            {
              value: 'open',
              label: t('shortcuts.actions.file.open'),
              icon: <FolderOpen />,
              keys: openKeys,
            },
            { value: 'import', label: t('import.linkOrText'), icon: <ClipboardPaste /> },
            { value: 'scan', label: t('codeScan.menuTitle'), icon: <FolderCode /> },
          ]}
          onSelect={(value) => additions[value as keyof typeof additions]()}
        />
      </header>
      {collapsed ? (
        <DocumentRail documentIds={documentIds} openMenu={openMenu} />
      ) : (
        <DocumentRows documentIds={documentIds} openMenu={openMenu} />
      )}
      {menu}
      <SidebarFoot collapsed={collapsed} onSettings={onSettings} />
    </nav>
  )
}
