import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { BrokenText } from '../documents/active-document/broken-text'
import { tryToChange } from '../documents/active-document/edit-document'
import { useKeptForm } from '../documents/records/use-kept-form'
import { WorkspaceDocumentSelect } from '../documents/workspace-document-select'
import { downloadText } from '../platform/files/download'
import { sanitizeFileName } from '../platform/files/file-name'
import { Button } from '../ui-kit/button'
import { ArrowLeft, Cable, Check, Copy, Download } from '../ui-kit/icons'
import { Notice } from '../ui-kit/notice'
import { ToolPlaceholder } from '../ui-kit/placeholders'
import { SegmentedControl } from '../ui-kit/segmented-control'
import { useCopy } from '../ui-kit/use-copy'
import type { TableOverrides } from './core/entities/entity'
import { withNamedTable } from './core/entities/named-table'
import type { DialectId } from './core/sql/dialects'
import { DesignAssistant } from './designs/design-assistant'
import { DesignStatus } from './designs/design-status'
import { designKey, useDataModelDesignsStore } from './designs/designs-store'
import { ErDiagram } from './diagram/er-diagram'
import { DialectControl } from './dialect-control'
import { EntityBrowser } from './entities/entity-browser'
import type { EntityView } from './entities/entity-detail'
import { modelSql } from './model-sql'
import { useModel } from './use-model'

interface StructureWorkbenchProps {
  documentId: string
  dialect: DialectId
  onDialect: (dialect: DialectId) => void
  onManageConnections: () => void
  onBack: () => void
}

const noNames: TableOverrides = {}

/** The API document as database tables: a list of them, or their diagram. */
export function StructureWorkbench(props: StructureWorkbenchProps) {
  const { documentId, dialect, onDialect, onManageConnections, onBack } = props
  const { t } = useTranslation()
  const [mode, setMode] = useState('list')
  const [view, setView] = useState<EntityView>('columns')
  const [selectedId, select] = useState<string>()
  const { outcome, copy } = useCopy(1600)

  const key = designKey(documentId, dialect)
  /** Each document and dialect has its own. */
  const tableNames = useKeptForm(documentId, `table names ${dialect}`, noNames)
  const [searched, setSearched] = useState({ key, text: '' })

  const design = useDataModelDesignsStore(({ designs }) => designs[key])
  const { doc, entities, leftOut, isReading, isUnreadable } = useModel(design?.plan, tableNames.value)
  const openEntity = (id: string) => {
    setMode('list')
    setView('columns')
    select(id)
  }
  const download = (name: string) =>
    downloadText(
      `${sanitizeFileName(`${name}_${dialect}`)}.sql`,
      modelSql(dialect, entities, leftOut),
      'application/sql;charset=utf-8;',
    )
  /** The document has a place for most names, where colleagues find them. */
  const settleName = (id: string) => {
    const { [id]: name, ...others } = tableNames.value
    if (name === undefined) return
    let isSettled = false
    tryToChange(documentId, 'name table', (document) => {
      const named = withNamedTable(document, id, name)
      isSettled = named !== undefined
      return named ?? document
    })
    if (isSettled) tableNames.change(others)
  }
  const isCopied = outcome === 'copied'
  const isEmpty = entities.length === 0

  return (
    <>
      <div className="kr-tool-bar">
        <WorkspaceDocumentSelect />
        <Button
          size="xs"
          variant="ghost"
          leadingIcon={<ArrowLeft className="kr-directional" />}
          onClick={onBack}
        >
          {t('database.quick.back')}
        </Button>
        <SegmentedControl
          ariaLabel={t('database.model.workbenchModeAria')}
          value={mode}
          onValueChange={setMode}
          options={[
            { value: 'list', label: t('database.model.modeList') },
            { value: 'er', label: t('database.model.modeEr') },
          ]}
        />
        <DialectControl value={dialect} onChange={onDialect} />
        <Button size="xs" leadingIcon={<Cable />} onClick={onManageConnections}>
          {t('database.model.connections')}
        </Button>
        {documentId && (
          <DesignAssistant
            key={key}
            documentId={documentId}
            dialect={dialect}
            onApplied={() => {
              tableNames.change(noNames)
              setSearched({ key, text: '' })
              setMode('er')
            }}
          />
        )}
        <span />
        <Button
          size="xs"
          leadingIcon={isCopied ? <Check /> : <Copy />}
          disabled={isEmpty}
          onClick={() => copy(modelSql(dialect, entities, leftOut))}
        >
          {t(isCopied ? 'database.copied' : 'database.model.copyAllDdl')}
        </Button>
        <Button size="xs" leadingIcon={<Download />} disabled={isEmpty} onClick={() => download('schema')}>
          DDL .sql
        </Button>
      </div>
      {isReading ? (
        <ToolPlaceholder />
      ) : isUnreadable ? (
        <BrokenText />
      ) : (
        <>
          <DesignStatus design={design} />
          {leftOut.length > 0 && (
            <Notice variant="warning">
              {t('database.model.leftOut', { count: leftOut.length, shown: entities.length })}
            </Notice>
          )}
          <div className="kr-data-model-body">
            {mode === 'er' ? (
              <ErDiagram
                key={key}
                doc={doc}
                entities={entities}
                leftOut={leftOut}
                dialect={dialect}
                onOpenEntity={openEntity}
                onDownloadSql={() => download('deploy')}
              />
            ) : (
              <EntityBrowser
                entities={entities}
                dialect={dialect}
                search={searched.key === key ? searched.text : ''}
                onSearch={(text) => setSearched({ key, text })}
                selectedId={selectedId}
                onSelect={select}
                view={view}
                onView={setView}
                tableNames={tableNames.value}
                onTableNames={design ? undefined : tableNames.change}
                onNamed={settleName}
              />
            )}
          </div>
        </>
      )}
    </>
  )
}
