/*
 * Renders the column widths and the head row of the parameters table, with a checkbox that chooses
 * all rows or none. It holds no state: widths, counts and the visible columns come from the table.
 */
import type { TFunction } from 'i18next'
import { Checkbox } from '../../ui-kit/checkbox'
import type { ColumnId } from '../model/column-widths'
import type { ColumnSizing } from './use-column-widths'

export interface ParametersHeadProps {
  selectionWidth: number
  visible: readonly ColumnId[]
  widths: ColumnSizing['widths']
  /**
   * Rows that can be chosen; with 0 the checkbox is disabled and unticked.
   */
  count: number
  chosenCount: number
  onChooseAll: (areChosen: boolean) => void
  t: TFunction
}

export function ParametersHead(props: ParametersHeadProps) {
  const { selectionWidth, visible, widths, count, chosenCount, onChooseAll, t } = props
  // The padding puts the checkbox in the last 22 pixels of its column: a width of 72 gives 50.
  return (
    <>
      <colgroup>
        <col style={{ width: selectionWidth }} />
        {visible.map((id) => (
          <col key={id} style={{ width: widths[id] }} />
        ))}
      </colgroup>
      <thead>
        <tr>
          {/* Over those of the rows. */}
          <th style={{ paddingInlineStart: selectionWidth - 22 }}>
            <Checkbox
              ref={(box) => {
                // HTML has no attribute for this state, so it is set on the element. With 5 rows,
                // 1 to 4 chosen show it; 0 or 5 do not.
                if (box) box.indeterminate = chosenCount > 0 && chosenCount < count
              }}
              aria-label={t('debug.parameterTable.selectAll')}
              checked={count > 0 && chosenCount === count}
              disabled={count === 0}
              onChange={(event) => onChooseAll(event.target.checked)}
            />
          </th>
          {visible.map((id) => (
            <th key={id}>{t(`debug.parameterTable.${id}`)}</th>
          ))}
        </tr>
      </thead>
    </>
  )
}
