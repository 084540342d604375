/*
 * Asks for confirmation before a document is removed and puts together the text for it. Confirming
 * runs removeDocument and then closes; a document without a file also gets a button that saves it
 * instead. One part of the text is frozen when it is first drawn, the other follows the publishing
 * state live, so taking back a publication shows its progress inside the open dialog.
 */
import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { errorText } from '../../base/error-text'
import { documentRecords } from '../../documents/records/document-records'
import { useDocumentStore } from '../../documents/use-document-store'
import { said } from '../../locales/said'
import { useHostedLinks } from '../../reference/docs-tool/hosting/hosted-links'
import { takeBackDocument, usePublishing } from '../../reference/docs-tool/hosting/publishing'
import { Button } from '../../ui-kit/button'
import { ConfirmActionDialog, type ConfirmActionDialogProps } from '../../ui-kit/confirm-action-dialog'
import { removeDocument } from './remove-document'

interface RemoveDocumentDialogProps
  extends Pick<ConfirmActionDialogProps, 'open' | 'onClose' | 'finalFocusEl'> {
  documentId: string
}

/** Asks before a document goes, and tells what goes with it and what stays. */
export function RemoveDocumentDialog({ documentId, onClose, ...dialog }: RemoveDocumentDialogProps) {
  const { t } = useTranslation()
  // Compared with null on purpose: a document that is no longer in the list gives undefined and
  // gets no save button.
  const isUnsaved = useDocumentStore(
    (state) => state.documents.find(({ id }) => id === documentId)?.path === null,
  )
  return (
    <ConfirmActionDialog
      {...dialog}
      title={t('shell.delete.title')}
      description={
        <>
          <RemovalText documentId={documentId} />
          <PublicationText documentId={documentId} />
        </>
      }
      confirmLabel={t('shell.delete.confirm')}
      action={
        isUnsaved && (
          <Button
            onClick={() => {
              // Saving replaces the removal: the dialog closes at once and does not wait for the
              // result.
              onClose()
              void useDocumentStore.getState().save(documentId)
            }}
          >
            {t('shell.delete.saveFirst')}
          </Button>
        )
      }
      onClose={onClose}
      onConfirm={async () => {
        // The dialog also closes when the store declines the removal, since removeDocument then
        // just returns; a rejection skips the closing.
        await removeDocument(documentId)
        onClose()
      }}
    />
  )
}

function RemovalText({ documentId }: { documentId: string }) {
  const { t } = useTranslation()
  // As it was when the question came up: the text stays while the dialog fades.
  const [document] = useState(() => useDocumentStore.getState().documents.find(({ id }) => id === documentId))
  const isUnsaved = document?.path === null
  // The warning about changes is for documents with a file. One without a path has its own
  // description, so with path null and dirty true the text has two parts, with a path and dirty
  // three.
  const text = [
    t(isUnsaved ? 'shell.delete.unsavedDescription' : 'shell.delete.description', { name: document?.name }),
    t('shell.delete.belongings'),
    ...(document?.dirty && !isUnsaved ? [t('workspace.removeDirtyWarning')] : []),
  ].join(' ')
  return (
    <>
      {text}
      {/* Several may have one name. */}
      {document?.path && <p>{document.path}</p>}
    </>
  )
}

/** What is published stays so without its document, and only this program knows where. */
function PublicationText({ documentId }: { documentId: string }) {
  const { t } = useTranslation()
  const isPublished = useHostedLinks((links) => links[documentId] !== undefined)
  const { isWaiting, status, error } = usePublishing(documentId)
  // Holds why the records could not be read; without them a publication may go unmentioned.
  const [unread, setUnread] = useState('')
  useEffect(() => {
    // Of a document that nobody has looked at yet, its records lie on the disk.
    documentRecords.fill(documentId).catch((error) => setUnread(errorText(error)))
  }, [documentId])

  function takeBack() {
    // Looks the name up at the click, with 'API' for an empty name or a document that is gone.
    const { documents } = useDocumentStore.getState()
    void takeBackDocument(documentId, documents.find(({ id }) => id === documentId)?.name || 'API')
  }
  // One line for all messages: a publishing error goes before the status, and both before a
  // failure to read the records.
  const told = said(error) || status || unread
  return (
    <>
      {isPublished && (
        <p>
          {t('shell.delete.published')}{' '}
          <Button size="xs" disabled={isWaiting} onClick={takeBack}>
            {t('docs.hosting.unpublish')}
          </Button>
        </p>
      )}
      {told && <p role="status">{told}</p>}
    </>
  )
}
