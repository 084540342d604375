/*
 * Marks a column as primary key, foreign key or both with one or two icons under a single
 * translated label; a plain column gets nothing.
 */
import { useTranslation } from 'react-i18next'
import { KeyRound, Link2 } from '../../ui-kit/icons'
import type { ErNodeColumn } from './er-view-model'

const labels = { pk: 'database.er.pkAria', fk: 'database.er.fkAria', pkfk: 'database.er.pkfkAria' }

export function ColumnKeyIcon({ kind }: Pick<ErNodeColumn, 'kind'>) {
  const { t } = useTranslation()
  if (kind === 'plain') return null
  const label = t(labels[kind])
  return (
    <span role="img" className="kr-er-key" aria-label={label} title={label}>
      {kind !== 'fk' && <KeyRound aria-hidden="true" />}
      {kind !== 'pk' && <Link2 aria-hidden="true" />}
    </span>
  )
}
