import { RefreshCw } from 'lucide-react'
import { useMemo } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '../../ui-kit/button'
import { Notice } from '../../ui-kit/notice'
import { useDatabaseConnectionStore } from '../connections/database-connection-store'
import type { DataModelEntity } from '../core/entities/entity'
import { compareWithLive } from '../core/live/compare-with-live'
import type { DialectId } from '../core/sql/dialects'
import { syncStatements } from '../core/sql/sync-statements'
import { TitledSection } from '../titled-section'
import { GenerateComponent } from './generate-component'
import { SampleRows } from './sample-rows'
import { SchemaComparison } from './schema-comparison'
import { SyncScript } from './sync-script'
import { useLiveTable } from './use-live-table'

export interface LiveTableSectionsProps {
  entity: DataModelEntity
  /** All of the model. */
  entities: readonly DataModelEntity[]
  /** That of the connected database. */
  dialect: DialectId
}

export function LiveTableSections({ entity, entities, dialect }: LiveTableSectionsProps) {
  const { t } = useTranslation()
  const { match, table, columnError, rows, sampleError } = useLiveTable(entity)
  // What changes a table that exists can only be said once its columns are known.
  const isUnread = match !== undefined && !table
  const difference = useMemo(
    () =>
      isUnread
        ? undefined
        : {
            comparison: compareWithLive(dialect, entity, table),
            statements: syncStatements(dialect, entity, table, entities),
          },
    [isUnread, dialect, entity, entities, table],
  )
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
          <SyncScript tableName={entity.tableName} statements={difference.statements} />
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
