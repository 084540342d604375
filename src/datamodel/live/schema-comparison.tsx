/*
 * Sorts the differences between an entity and its table by severity and shows them in that order:
 * changes to make, warnings, and further information folded away. A matched table gets a success
 * notice on top, which mentions the further items if there are any. Differences renders each of
 * the three groups and leaves out those that are empty.
 */
import { useTranslation } from 'react-i18next'
import { Info, PenLine, TriangleAlert } from '../../ui-kit/icons'
import { Notice } from '../../ui-kit/notice'
import type { ComparisonItem, LiveComparison } from '../core/live/compare-with-live'
import { liveDiffMessage } from './live-diff-message'

/** How a live table differs from its entity. */
export function SchemaComparison({ comparison: { table, status, items } }: { comparison: LiveComparison }) {
  const { t } = useTranslation()
  // Filtering keeps the order of the comparison within each group.
  const of = (severity: ComparisonItem['severity']) => items.filter((item) => item.severity === severity)
  const changes = of('actionable')
  const warnings = of('warning')
  const further = of('info')
  const count = further.length
  return (
    <>
      {status === 'matched' && (
        <Notice variant="success">
          {count === 0
            ? t('database.live.coveredColumns')
            : t('database.live.coveredColumnsInternal', { count })}
        </Notice>
      )}
      <Differences
        title={t('database.live.changesTitle', { count: changes.length })}
        items={changes}
        table={table}
      />
      <Differences title={t('database.live.warnings')} items={warnings} table={table} />
      {count > 0 && (
        <details>
          <summary>{t('database.live.infoSummary', { count })}</summary>
          <Differences items={further} table={table} />
        </details>
      )}
    </>
  )
}

/**
 * Looked up by the severity of an item. A new severity needs an entry here and a group of its own
 * above, or its items would not be shown.
 */
const icons = { actionable: PenLine, warning: TriangleAlert, info: Info }

interface DifferencesProps {
  /**
   * Left out inside the folded part, where the summary serves as the heading.
   */
  title?: string
  items: ComparisonItem[]
  table: string
}

function Differences({ title, items, table }: DifferencesProps) {
  // Returns before the title, so no heading stands over an empty list.
  if (items.length === 0) return null
  return (
    <>
      {title && <h4>{title}</h4>}
      <ul className="kr-live-differences">
        {items.map((item, index) => {
          // The capital letter matters: JSX would take a lowercase name for an HTML element.
          const Icon = icons[item.severity]
          return (
            <li key={index} data-severity={item.severity}>
              <Icon aria-hidden="true" />
              <span>{liveDiffMessage(item, table)}</span>
              {item.kind === 'type_mismatch' && (
                <code>
                  {item.modelType} vs {item.liveType}
                </code>
              )}
            </li>
          )
        })}
      </ul>
    </>
  )
}
