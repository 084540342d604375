/*
 * Chooses what the database tool shows: an empty state without document text, the structure
 * workbench, or the quick SQL face. The dialect is held here and passed to both faces, so it
 * survives a change between them. The connections dialog lies over whichever is shown, and opens
 * either by a button or by a draft in the shared store.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { useAiBackend } from '../ai/ai-backend'
import { BrokenTextNotice } from '../documents/active-document/broken-text'
import { FirstDocument } from '../documents/import/first-document'
import { useFrozenDocuments } from '../documents/use-document-store'
import { activeDocument, isBlank } from '../documents/workspace-document'
import { Button } from '../ui-kit/button'
import { EmptyState } from '../ui-kit/empty-state'
import { Database } from '../ui-kit/icons'
import { useConnectionDraftStore } from './connections/connection-draft-store'
import { ConnectionsManagerDialog } from './connections/connections-manager-dialog'
import type { DialectId } from './core/sql/dialects'
import { designKey } from './designs/designs-store'
import { QuickSql } from './designs/quick-sql'
import { StructureWorkbench } from './structure-workbench'
import '../ui-kit/tool-bar.css'
import './data-model.css'

/** The database behind the API document: designed by one button, or table by table. */
export default function DataModelToolBody() {
  const { t } = useTranslation()
  const [dialect, setDialect] = useState<DialectId>('mysql')
  // Undefined means that nothing has been chosen yet, neither by the user nor by the check on the
  // backend below.
  const [showsStructure, setShowsStructure] = useState<boolean>()
  const [isManaging, setIsManaging] = useState(false)
  const { nonce, draft, clearDraft } = useConnectionDraftStore()
  const documentId = useFrozenDocuments((state) => state.activeId)
  const hasText = useFrozenDocuments((state) => {
    const document = activeDocument(state)
    // A document that is not loaded yet counts as having text, so the empty state does not flash
    // up before its text is there.
    return document !== undefined && (document.loaded === false || !isBlank(document.value))
  })
  // The tables of the schemas stand there without a model; to design others takes one.
  const backend = useAiBackend((state) => state.backend)
  // Set during rendering, which React allows for a component's own state as long as it ends. It
  // does, because the value is no longer undefined afterwards. It waits for text and a backend;
  // without a model, the workbench comes first.
  if (showsStructure === undefined && hasText && backend) setShowsStructure(backend.kind === 'none')
  // As the key of QuickSql it mounts a new one for another document or dialect, so no local state
  // passes from one to the next.
  const key = designKey(documentId, dialect)
  const faceProps = { documentId: documentId ?? '', dialect, onDialect: setDialect }
  const nothing = (
    <EmptyState
      icon={<Database />}
      title={t('database.model.noSpecTitle')}
      description={t('database.model.noSpecDesc')}
      action={
        <>
          {!documentId && <FirstDocument />}
          <Button onClick={() => setIsManaging(true)}>{t('database.model.manageConnections')}</Button>
        </>
      }
    />
  )

  return (
    <div className="kr-tool kr-data-model">
      <BrokenTextNotice />
      {!hasText ? (
        nothing
      ) : showsStructure || isManaging || draft ? (
        <StructureWorkbench
          {...faceProps}
          onManageConnections={() => setIsManaging(true)}
          onBack={() => setShowsStructure(false)}
        />
      ) : (
        <QuickSql key={key} {...faceProps} onAdvanced={() => setShowsStructure(true)} />
      )}
      {(isManaging || draft) && (
        <ConnectionsManagerDialog
          autoCreate={draft && { nonce, form: draft }}
          onDraftHandled={() => {
            // The draft alone may have opened the dialog. Once it is cleared, this flag is what
            // keeps the dialog open.
            setIsManaging(true)
            clearDraft()
          }}
          onClose={() => {
            // Either of the two keeps the dialog open, so both have to go.
            setIsManaging(false)
            clearDraft()
          }}
        />
      )}
    </div>
  )
}
