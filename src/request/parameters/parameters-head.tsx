import type { TFunction } from 'i18next'
import { Checkbox } from '../../ui-kit/checkbox'
import type { ColumnId } from '../model/column-widths'
import { type ColumnSizing, selectionWidth } from './use-column-widths'

export interface ParametersHeadProps extends ColumnSizing {
  visible: readonly ColumnId[]
  count: number
  chosenCount: number
  onChooseAll: (areChosen: boolean) => void
  t: TFunction
}

export function ParametersHead(props: ParametersHeadProps) {
  const { visible, widths, handleBetween, count, chosenCount, onChooseAll, t } = props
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
          <th>
            <Checkbox
              ref={(box) => {
                if (box) box.indeterminate = chosenCount > 0 && chosenCount < count
              }}
              aria-label={t('debug.parameterTable.selectAll')}
              checked={count > 0 && chosenCount === count}
              disabled={count === 0}
              onChange={(event) => onChooseAll(event.target.checked)}
            />
          </th>
          {visible.map((id, place) => {
            const label = t(`debug.parameterTable.${id}`)
            const next = visible[place + 1]
            return (
              <th key={id}>
                {label}
                {next && (
                  <hr
                    className="kr-parameters-border"
                    tabIndex={0}
                    aria-orientation="vertical"
                    aria-label={t('debug.parameterTable.resizeColumn', { label })}
                    aria-valuenow={Math.round(widths[id] ?? 0)}
                    {...handleBetween(id, next)}
                  />
                )}
              </th>
            )
          })}
        </tr>
      </thead>
    </>
  )
}
