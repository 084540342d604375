/*
 * Reconciles the document's tables with a live database, if one has been read, and shows the
 * result as a canvas beside a panel of steps. The reconciliation feeds the panel whole, while the
 * canvas gets the part of it that was asked for, once that is laid out. Presses on the canvas and
 * in the panel meet in one selection, which belongs to the view model it was made on. The provider
 * stands outside the component that calls useReactFlow, so that the steps can move the view of the
 * canvas.
 */
import { ReactFlowProvider, useReactFlow } from '@xyflow/react'
import { useDeferredValue, useMemo, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { downloadText } from '../../platform/files/download'
import { AdaptiveSplit } from '../../ui-kit/adaptive-split'
import { Button } from '../../ui-kit/button'
import { EmptyState } from '../../ui-kit/empty-state'
import { Database, Search } from '../../ui-kit/icons'
import { Notice } from '../../ui-kit/notice'
import { Spinner } from '../../ui-kit/spinner'
import { SplitterHandle, SplitterPanel } from '../../ui-kit/splitter'
import type { DataModelEntity, NamedTable } from '../core/entities/entity'
import { reconcileDataModel } from '../core/reconciliation/reconcile'
import { type DialectId, scriptStart } from '../core/sql/dialects'
import { saidInSql } from '../model-sql'
import { mostAtOnce, partAround, tablesByWeight } from './diagram-part'
import { ErCanvas } from './er-canvas'
import { ErStepsPanel } from './er-steps-panel'
import { PartChoice } from './part-choice'
import { useErLayout } from './use-er-layout'
import { useLiveComparison } from './use-live-comparison'

interface ErDiagramProps {
  doc: unknown
  entities: readonly DataModelEntity[]
  /** What the document describes besides. */
  leftOut: readonly NamedTable[]
  dialect: DialectId
  onOpenEntity: (entityId: string) => void
  onDownloadSql: () => void
}

/** The tables and their relationships, beside the steps that create them. */
export const ErDiagram = (props: ErDiagramProps) => (
  <ReactFlowProvider>
    <DiagramWithSteps {...props} />
  </ReactFlowProvider>
)

function DiagramWithSteps({ doc, entities, leftOut, dialect, onOpenEntity, onDownloadSql }: ErDiagramProps) {
  const { t } = useTranslation()
  const { fitView } = useReactFlow()
  const { snapshot: newest, isReading, error, profile, compare } = useLiveComparison()
  // Hundreds of tables make hundreds of steps, which are drawn between the user's actions.
  const snapshot = useDeferredValue(newest)
  // The connected database decides the dialect only once its snapshot is here; until then, or if
  // the profile names none, the caller's dialect holds.
  const dialectId = (snapshot && profile?.dialect) ?? dialect
  // Without a snapshot the live lists are undefined, and the document is reconciled on its own.
  const reconciliation = useMemo(
    () =>
      reconcileDataModel({
        doc,
        entities,
        leftOut,
        dialectId,
        liveTables: snapshot?.tables,
        liveViews: snapshot?.views,
        liveForeignKeys: snapshot?.foreignKeys,
        liveIndexes: snapshot?.indexes,
        database: profile,
      }),
    [doc, entities, leftOut, dialectId, snapshot, profile],
  )
  const place = useRef<HTMLDivElement>(null)
  const size = reconciliation.tables.length + reconciliation.orphanTables.length
  const isEmpty = size === 0
  // 150 tables are still drawn at once; from 151 on the user is asked for a part first.
  const isVast = size > mostAtOnce
  /** Of a vast diagram: the table in its middle, or "all". */
  const [asked, ask] = useState<{ table?: string }>()
  // Three outcomes for a vast model: undefined while nothing has been asked, the whole for an
  // object without a table, and the surroundings of the table otherwise. A smaller model is passed
  // on as it is, whatever was asked before.
  const part = useMemo(() => {
    if (!isVast) return reconciliation
    return asked && (asked.table === undefined ? reconciliation : partAround(reconciliation, asked.table))
  }, [reconciliation, isVast, asked])
  const viewModel = useErLayout(part, place)
  // The view model is kept with the table because its identity tells whether the selection still
  // applies. A cleared selection on the same diagram stays cleared and does not fall back to the
  // table asked for.
  const [selection, setSelection] = useState<{ table?: string; of?: typeof viewModel }>({})
  // Another diagram begins with what was asked for.
  const selected = selection.of === viewModel ? selection.table : asked?.table
  const select = (table: string | undefined) => setSelection({ table, of: viewModel })
  const steps = useRef<HTMLDivElement>(null)
  const selectOnCanvas = (table: string | undefined) => {
    select(table)
    // Its details stand before hundreds of steps.
    if (table) steps.current?.scrollTo({ top: 0 })
  }
  // Called from the steps, which list all tables, even those outside the drawn part. Such a table
  // becomes the middle of a new part and is selected once that is laid out, so there is nothing to
  // select or move to yet. A table already drawn is selected and brought into view, enlarged to
  // its natural size at most.
  const show = (table: string) => {
    if (isVast && !viewModel?.nodes.some(({ id }) => id === table)) return ask({ table })
    select(table)
    void fitView({ nodes: [{ id: table }], padding: '25%', maxZoom: 1, duration: 200 })
  }
  // Takes the steps of the whole reconciliation, even when the canvas shows a part. It replaces
  // the caller's download as soon as there is a snapshot.
  const downloadMigration = () =>
    downloadText(
      `migration_${dialectId}.sql`,
      saidInSql(
        scriptStart[dialectId] + reconciliation.migrationPlan.flatMap(({ sql }) => sql).join(';\n\n'),
      ),
      'application/sql',
    )
  return (
    <div className="kr-er">
      {error && <Notice variant="danger">{t('database.design.compareError', { error })}</Notice>}
      <AdaptiveSplit
        panels={[
          { id: 'canvas', minSize: '340px' },
          { id: 'steps', minSize: '300px', maxSize: '480px' },
        ]}
        defaultSizes={[66, 34]}
        storageKey="korrindal:datamodel:er-split"
      >
        <SplitterPanel id="canvas">
          <div ref={place} className="kr-er-place">
            {isVast && asked && (
              <Button size="xs" leadingIcon={<Search />} onClick={() => ask(undefined)}>
                {t('database.er.otherPart')}
              </Button>
            )}
            {isVast && !asked ? (
              <PartChoice tables={tablesByWeight(reconciliation)} onChoose={(table) => ask({ table })} />
            ) : viewModel && !isEmpty ? (
              <ErCanvas
                viewModel={viewModel}
                selected={selected}
                onSelect={selectOnCanvas}
                onOpenEntity={onOpenEntity}
              />
            ) : (
              <EmptyState
                icon={isEmpty ? <Database /> : <Spinner />}
                title={t(isEmpty ? 'database.er.emptyTitle' : 'common.loading')}
                description={isEmpty && t('database.er.emptyDesc')}
              />
            )}
          </div>
        </SplitterPanel>
        <SplitterHandle id="canvas:steps" label={t('database.er.resizePanels')} />
        <SplitterPanel id="steps">
          <ErStepsPanel
            ref={steps}
            reconciliation={reconciliation}
            liveMode={snapshot !== undefined}
            connected={profile !== undefined}
            comparing={isReading || snapshot !== newest}
            selectedTableKey={selected}
            onSelectTable={show}
            onOpenEntity={onOpenEntity}
            onCompare={compare}
            onDownloadSql={snapshot ? downloadMigration : onDownloadSql}
          />
        </SplitterPanel>
      </AdaptiveSplit>
    </div>
  )
}
