/*
 * Shows the details of one table picked in the diagram, whether the model knows it or only the
 * database has it. SelectedTable tells the two apart and hands a modeled table on to ModelDetails,
 * while an orphan gets a hint in its place. ModelDetails lists changes and affected operations,
 * then offers the SQL and a button that leads to the entity.
 */
import { useTranslation } from 'react-i18next'
import { Button } from '../../ui-kit/button'
import { ArrowUpRight } from '../../ui-kit/icons'
import type { OrphanTable, ReconciledTable } from '../core/reconciliation/reconciliation'
import { liveDiffMessage } from '../live/live-diff-message'
import { TitledSection } from '../titled-section'
import { SqlBlock } from './sql-block'

interface SelectedTableProps {
  /** One of the model, or one that only the database has. */
  table: ReconciledTable | OrphanTable
  /**
   * Gets the entityId of the model and not the table name, so an orphan has nothing to call it
   * with.
   */
  onOpenEntity: (entityId: string) => void
}

export function SelectedTable({ table, onOpenEntity }: SelectedTableProps) {
  const { t } = useTranslation()
  // The 'modeled' property marks a table of the model. Without it model stays undefined, and the
  // fallbacks below give the status 'extra' and the physical name as the heading.
  const model = 'modeled' in table ? table : undefined
  return (
    <TitledSection title={t('database.er.tableDetailTitle')}>
      <div className="kr-er-detail" data-status={model?.status ?? 'extra'}>
        <strong>{model?.logicalName ?? table.table}</strong>
        <code>{table.table}</code>
        {model ? (
          <ModelDetails table={model} onOpenEntity={onOpenEntity} />
        ) : (
          <p>{t('database.er.orphanHint')}</p>
        )}
      </div>
    </TitledSection>
  )
}

function ModelDetails({
  table: { table, diffs, impactedOperations, proposedSql, entityId },
  onOpenEntity,
}: SelectedTableProps & { table: ReconciledTable }) {
  const { t } = useTranslation()
  // Differences of another severity stay out of the list, and its heading goes with them when none
  // is left.
  const changes = diffs.filter(({ severity }) => severity === 'actionable')
  return (
    <>
      {changes.length > 0 && (
        <>
          <h4>{t('database.er.changesTitle')}</h4>
          <ul>
            {changes.map((change, index) => (
              <li key={index}>{liveDiffMessage(change, table)}</li>
            ))}
          </ul>
        </>
      )}
      {impactedOperations.length > 0 && (
        <>
          <h4>{t('database.er.impactedTitle')}</h4>
          <ul>
            {impactedOperations.map((operation) => (
              <li key={operation}>
                <code>{operation}</code>
              </li>
            ))}
          </ul>
        </>
      )}
      <SqlBlock statements={[...proposedSql.createStatements, ...proposedSql.alterStatements]} />
      <Button size="xs" leadingIcon={<ArrowUpRight />} onClick={() => onOpenEntity(entityId)}>
        {t('database.er.openInList')}
      </Button>
    </>
  )
}
