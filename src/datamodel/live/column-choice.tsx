/*
 * Lets the user choose columns of a live table by checkbox, one by one or all at once from the
 * header. The parent holds the chosen names; each click hands it a whole new set.
 */
import { useTranslation } from 'react-i18next'
import { Checkbox } from '../../ui-kit/checkbox'
import type { LiveColumn } from '../core/live/live-table'

interface ColumnChoiceProps {
  columns: readonly LiveColumn[]
  chosen: ReadonlySet<string>
  onChoose: (names: ReadonlySet<string>) => void
}

export function ColumnChoice({ columns, chosen, onChoose }: ColumnChoiceProps) {
  const { t } = useTranslation()
  // every is true for an empty list, so without the length check a table with no columns would
  // show a ticked header box. A partial choice counts as not whole, and a click on the header then
  // selects all.
  const isWhole = columns.length > 0 && columns.every(({ name }) => chosen.has(name))
  const toggle = (name: string) => {
    // A copy, as the set belongs to the parent and React needs a new object to see a change.
    const names = new Set(chosen)
    // delete tells whether the name was there. From a and b, toggling b leaves a, and toggling c
    // gives a, b and c.
    if (!names.delete(name)) names.add(name)
    onChoose(names)
  }
  return (
    <table>
      <thead>
        <tr>
          <th>
            <Checkbox
              aria-label={t('database.live.selectAllColumns')}
              checked={isWhole}
              onChange={() => onChoose(new Set(isWhole ? [] : columns.map(({ name }) => name)))}
            />
          </th>
          <th>{t('database.model.colColumn')}</th>
          <th>{t('database.live.colLiveType')}</th>
          <th>{t('database.model.colNullable')}</th>
        </tr>
      </thead>
      <tbody>
        {columns.map(({ name, dataType, nullable, isPrimaryKey }) => (
          <tr key={name}>
            <td>
              <Checkbox
                aria-label={t('database.live.selectColumn', { name })}
                checked={chosen.has(name)}
                onChange={() => toggle(name)}
              />
            </td>
            <td>
              {isPrimaryKey && <b>{t('database.design.key')}</b>} <code>{name}</code>
            </td>
            <td>
              <code>{dataType || t('database.live.unknownType')}</code>
            </td>
            <td>{t(nullable === false ? 'database.model.no' : 'database.model.yes')}</td>
          </tr>
        ))}
      </tbody>
    </table>
  )
}
