/*
 * Shows what the connected database says about one entity: how its table differs, the statements
 * that would bring it in line, a schema made from its columns, and sample rows. useLiveTable
 * delivers the matching table, the columns of the tables and the rows, each of which may still be
 * absent, and the sections fill in as they arrive. The comparison and the statements come from the
 * same compareTables call, so both rest on the same reading of the database.
 */
import { useMemo } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '../../ui-kit/button'
import { RefreshCw } from '../../ui-kit/icons'
import { Notice } from '../../ui-kit/notice'
import { useDatabaseConnectionStore } from '../connections/database-connection-store'
import type { DataModelEntity } from '../core/entities/entity'
import { qualifiedTableName } from '../core/live/live-table'
import { compareTables } from '../core/reconciliation/compare-tables'
import type { DialectId } from '../core/sql/dialects'
import { TitledSection } from '../titled-section'
import { GenerateComponent } from './generate-component'
import { SampleRows } from './sample-rows'
import { SchemaComparison } from './schema-comparison'
import { SyncScript } from './sync-script'
import { useLiveTable } from './use-live-table'

/**
 * LiveTableView takes these props without the dialect and fills that in from the connected
 * profile.
 */
export interface LiveTableSectionsProps {
  entity: DataModelEntity
  /** All of the model. */
  entities: readonly DataModelEntity[]
  /** That of the connected database. */
  dialect: DialectId
}

/**
 * GenerateComponent is keyed by the JSON of the whole table. When a refresh brings other columns
 * it is mounted anew, and its choice starts again from all of them instead of holding names that
 * are gone.
 */
export function LiveTableSections({ entity, entities, dialect }: LiveTableSectionsProps) {
  const { t } = useTranslation()
  // A failed reading of columns and a failed sample are separate errors, so one section can show
  // its warning while the other shows its data.
  const { match, liveTables, foreignKeys, columnError, rows, sampleError } = useLiveTable(entity, entities)
  const views = useDatabaseConnectionStore((state) => state.remoteViews)
  // What changes a table that exists can only be said once its columns are known.
  const difference = useMemo(() => {
    // Without columns there is no difference. The sync section is then left out, and the
    // comparison shows the error or says that the columns are being read.
    if (!liveTables) return
    // The whole model goes in, together with foreign keys and views, while compare and sync are
    // then asked about this entity alone. A change to another entity therefore computes the
    // difference again.
    const { compare, sync } = compareTables(dialect, entities, liveTables, foreignKeys, views)
    return { comparison: compare(entity), statements: sync(entity) }
  }, [dialect, entity, entities, liveTables, foreignKeys, views])
  // The match carries a name, and the columns are in the list of tables. This stays undefined
  // until that list is there, so the section that generates a component waits for it.
  const table = match && liveTables?.find((table) => qualifiedTableName(table) === match.name)
  // An entity can count as matched without a table under its name. There are no rows to sample and
  // no columns to choose from then, so one notice takes the place of all sections.
  if (!match && difference?.comparison.status === 'matched') {
    return <Notice variant="success">{t('database.live.linkKept')}</Notice>
  }
  // Passes on the matched table, or undefined when there is none. The store is read at the click,
  // so no subscription is needed.
  const refresh = () => void useDatabaseConnectionStore.getState().refresh(match?.table)
  return (
    <>
      <TitledSection
        title={t('database.live.schemaComparisonTitle')}
        aside={
          <span>
            {match
              ? t('database.live.liveTableLabel', { name: match.name })
              : t('database.live.noMatchingTable')}
          </span>
        }
      >
        {difference ? (
          <SchemaComparison comparison={difference.comparison} />
        ) : columnError ? (
          <Notice variant="warning">{t('database.live.couldNotReadColumns', { error: columnError })}</Notice>
        ) : (
          <Notice>{t('database.live.readingColumns')}</Notice>
        )}
      </TitledSection>
      {difference && (
        <TitledSection title={t('database.live.syncTitle')}>
          <SyncScript tableName={entity.tableName} dialect={dialect} statements={difference.statements} />
        </TitledSection>
      )}
      {match && table && (
        <TitledSection title={t('database.live.generateTitle')}>
          <GenerateComponent key={JSON.stringify(table)} table={table} />
        </TitledSection>
      )}
      <TitledSection
        title={t('database.live.sampleRowsTitle')}
        aside={
          <Button size="xs" leadingIcon={<RefreshCw />} onClick={refresh}>
            {t('database.refresh')}
          </Button>
        }
      >
        {!match ? (
          <Notice variant="warning">{t('database.live.noTableYet', { name: entity.tableName })}</Notice>
        ) : sampleError ? (
          <Notice variant="warning">{t('database.live.couldNotReadSample', { error: sampleError })}</Notice>
        ) : rows ? (
          <SampleRows rows={rows} />
        ) : (
          <p>{t('common.loading')}</p>
        )}
      </TitledSection>
    </>
  )
}
