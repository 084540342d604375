import { Cable, Check, Copy, Database, Download } from 'lucide-react'
import { useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { BrokenTextNotice } from '../documents/active-document/broken-text-notice'
import { useUndoKeys } from '../documents/active-document/use-undo-keys'
import { FirstDocument } from '../documents/import/first-document'
import { useFrozenDocuments } from '../documents/use-document-store'
import { isBlank } from '../documents/workspace-document'
import { WorkspaceDocumentSelect } from '../documents/workspace-document-select'
import { downloadText } from '../platform/files/download'
import { sanitizeFileName } from '../platform/files/file-name'
import { Button } from '../ui-kit/button'
import { EmptyState } from '../ui-kit/empty-state'
import { ToolPlaceholder } from '../ui-kit/placeholders'
import { SegmentedControl } from '../ui-kit/segmented-control'
import { useCopy } from '../ui-kit/use-copy'
import { useConnectionDraftStore } from './connections/connection-draft-store'
import { ConnectionsManagerDialog } from './connections/connections-manager-dialog'
import type { TableOverrides } from './core/entities/entity'
import { type DialectId, dialectOptions } from './core/sql/dialects'
import { DesignStatus } from './designs/design-status'
import { designKey, useDataModelDesignsStore } from './designs/designs-store'
import { ErDiagram } from './diagram/er-diagram'
import { EntityBrowser } from './entities/entity-browser'
import type { EntityView } from './entities/entity-detail'
import { modelSql } from './model-sql'
import { useModel } from './use-model'
import '../ui-kit/tool-bar.css'
import './data-model.css'

/** What the user typed; another document or dialect begins without. */
interface Typed {
  key: string
  tableNames: TableOverrides
  search: string
}

const noNames: TableOverrides = {}

/** The API document as database tables: a list of them, or their diagram. */
export default function DataModelToolBody() {
  const { t } = useTranslation()
  const [dialect, setDialect] = useState<DialectId>('mysql')
  const [mode, setMode] = useState('list')
  const [view, setView] = useState<EntityView>('columns')
  const [selectedId, select] = useState<string>()
  const [isManaging, setIsManaging] = useState(false)
  const { nonce, draft, clearDraft } = useConnectionDraftStore()
  const { outcome, copy } = useCopy(1600)
  const documentId = useFrozenDocuments((state) => state.activeId)
  const hasText = useFrozenDocuments(({ documents, activeId }) =>
    documents.some(({ id, loaded, value }) => id === activeId && (loaded === false || !isBlank(value))),
  )

  // A live table may have become a component of the document.
  const page = useRef<HTMLDivElement>(null)
  useUndoKeys(documentId, page)

  const key = designKey(documentId, dialect)
  const [lastTyped, setTyped] = useState<Typed>()
  const typed = lastTyped?.key === key ? lastTyped : { key, tableNames: noNames, search: '' }
  const design = useDataModelDesignsStore(({ designs }) => designs[key])
  const { doc, entities, isReading, isUnreadable } = useModel(design?.plan, typed.tableNames)

  const openEntity = (id: string) => {
    setMode('list')
    setView('columns')
    select(id)
  }
  const download = (name: string) =>
    downloadText(
      `${sanitizeFileName(`${name}_${dialect}`)}.sql`,
      modelSql(dialect, entities),
      'application/sql;charset=utf-8;',
    )
  const isCopied = outcome === 'copied'
  const isEmpty = entities.length === 0
  return (
    <div ref={page} className="kr-tool kr-data-model">
      <div className="kr-tool-bar">
        <WorkspaceDocumentSelect compact />
        <SegmentedControl
          ariaLabel={t('database.model.workbenchModeAria')}
          value={mode}
          onValueChange={setMode}
          options={[
            { value: 'list', label: t('database.model.modeList') },
            { value: 'er', label: t('database.model.modeEr') },
          ]}
        />
        <SegmentedControl
          ariaLabel={t('database.model.sqlDialectAria')}
          value={dialect}
          onValueChange={(next) => setDialect(next as DialectId)}
          options={dialectOptions}
        />
        <Button size="xs" leadingIcon={<Cable />} onClick={() => setIsManaging(true)}>
          {t('database.model.connections')}
        </Button>
        <span />
        <Button
          size="xs"
          leadingIcon={isCopied ? <Check /> : <Copy />}
          disabled={isEmpty}
          onClick={() => copy(modelSql(dialect, entities))}
        >
          {t(isCopied ? 'database.copied' : 'database.model.copyAllDdl')}
        </Button>
        <Button size="xs" leadingIcon={<Download />} disabled={isEmpty} onClick={() => download('schema')}>
          DDL .sql
        </Button>
      </div>
      <BrokenTextNotice />
      {!hasText ? (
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
      ) : isReading ? (
        <ToolPlaceholder />
      ) : isUnreadable ? (
        <EmptyState tone="danger" icon={<Database />} title={t('spec.cannotParse')} />
      ) : (
        <>
          <DesignStatus design={design} />
          <div className="kr-data-model-body">
            {mode === 'er' ? (
              <ErDiagram
                key={key}
                doc={doc}
                entities={entities}
                dialect={dialect}
                onOpenEntity={openEntity}
                onDownloadSql={() => download('deploy')}
              />
            ) : (
              <EntityBrowser
                entities={entities}
                dialect={dialect}
                search={typed.search}
                onSearch={(search) => setTyped({ ...typed, search })}
                selectedId={selectedId}
                onSelect={select}
                view={view}
                onView={setView}
                tableNames={typed.tableNames}
                onTableNames={design ? undefined : (tableNames) => setTyped({ ...typed, tableNames })}
              />
            )}
          </div>
        </>
      )}
      {(isManaging || draft) && (
        <ConnectionsManagerDialog
          autoCreate={draft && { nonce, form: draft }}
          onDraftHandled={() => {
            setIsManaging(true)
            clearDraft()
          }}
          onClose={() => {
            setIsManaging(false)
            clearDraft()
          }}
        />
      )}
    </div>
  )
}
