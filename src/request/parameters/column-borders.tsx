/*
 * Lays a focusable separator over each border between two visible columns, placing it by adding up
 * the widths before it.
 */
import { useTranslation } from 'react-i18next'
import type { ColumnId } from '../model/column-widths'
import type { ColumnSizing } from './use-column-widths'

interface ColumnBordersProps extends ColumnSizing {
  visible: readonly ColumnId[]
  selectionWidth: number
}

/** Between neighbours, a handle that moves their border. */
export function ColumnBorders({ visible, selectionWidth, widths, handleBetween }: ColumnBordersProps) {
  const { t } = useTranslation()
  // Starts afresh on every render and grows as the map runs from the first column to the last.
  // With a selection column of 40 and widths of 100 and 80, the borders lie at 140 and 220, and
  // the handles start 3 pixels before them.
  let end = selectionWidth
  return (
    <div className="kr-parameters-borders">
      {visible.slice(0, -1).map((id, place) => {
        // The last column is sliced off above because no neighbour follows it, which is why
        // visible[place + 1] exists here. A column without a width counts as 0, so its handle
        // falls on the border before it.
        const width = widths[id] ?? 0
        end += width
        return (
          <hr
            key={id}
            className="kr-parameters-border"
            style={{ insetInlineStart: end - 3 }}
            tabIndex={0}
            aria-orientation="vertical"
            aria-label={t('debug.parameterTable.resizeColumn', { label: t(`debug.parameterTable.${id}`) })}
            aria-valuenow={Math.round(width)}
            {...handleBetween(id, visible[place + 1]!)}
          />
        )
      })}
    </div>
  )
}
