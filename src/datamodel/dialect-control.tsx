/*
 * Lets the user pick one of dialectOptions. The parent holds the value, and the cast to DialectId
 * relies on the options having such ids as values.
 */
import { useTranslation } from 'react-i18next'
import { SegmentedControl } from '../ui-kit/segmented-control'
import { type DialectId, dialectOptions } from './core/sql/dialects'

interface DialectControlProps {
  value: DialectId
  onChange: (dialect: DialectId) => void
}

export function DialectControl({ value, onChange }: DialectControlProps) {
  const { t } = useTranslation()
  return (
    <SegmentedControl
      ariaLabel={t('database.model.sqlDialectAria')}
      value={value}
      onValueChange={(next) => onChange(next as DialectId)}
      options={dialectOptions}
    />
  )
}
