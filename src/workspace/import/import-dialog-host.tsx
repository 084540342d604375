/*
 * Shows a small modal with the ways to begin: a new specification or, if the host's API is there,
 * files from the disk. The `file.open` shortcut and a window event both open it, so code elsewhere
 * needs no reference to this component. Either choice closes the modal, runs a store action and
 * goes on to the specification page if that worked.
 */
import { FilePlus2, FolderOpen } from 'lucide-react'
import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { useNavigate } from 'react-router'
import { useShortcut } from '../../platform/shortcuts/use-shortcut'
import { Button } from '../../ui-kit/button'
import { Modal } from '../../ui-kit/modal'
import { useDocumentStore } from '../documents/use-document-store'
import { openImportEvent } from './open-import-dialog'

/** Starts a document or opens one. Other sources find their place here. */
export function ImportDialogHost() {
  const { t } = useTranslation()
  const navigate = useNavigate()
  const [open, setOpen] = useState(false)

  useShortcut('file.open', () => {
    setOpen(true)
    return true
  })
  // The listener needs only the state setter, which is stable, so it is added once and taken away
  // on unmount.
  useEffect(() => {
    const show = () => setOpen(true)
    window.addEventListener(openImportEvent, show)
    return () => window.removeEventListener(openImportEvent, show)
  }, [])

  // Closes before the wait, so the modal isn't in the way of whatever the action shows. An action
  // that resolves to `false`, or leaves an error in the store, keeps the user on the current page;
  // one that resolves to `undefined` counts as done.
  async function goOn(action: () => Promise<unknown>) {
    setOpen(false)
    const done = await action()
    if (done !== false && !useDocumentStore.getState().error) void navigate('/spec')
  }

  // Only actions are taken, so no subscription is needed. `open` gets another name because the
  // modal's state already has that one.
  const { create, open: openFiles } = useDocumentStore.getState()
  return (
    <Modal open={open} onClose={() => setOpen(false)} title={t('shell.sidebar.apiWorkspace')} size="sm">
      <div style={{ display: 'grid', gap: 8 }}>
        <Button leadingIcon={<FilePlus2 />} onClick={() => void goOn(create)}>
          {t('shell.sidebar.newSpecification')}
        </Button>
        {window.workspaceApi && (
          <Button leadingIcon={<FolderOpen />} onClick={() => void goOn(openFiles)}>
            {t('shell.sidebar.importFile')}
          </Button>
        )}
      </div>
    </Modal>
  )
}
