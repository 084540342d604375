/*
 * Folds SQL statements away and holds their text in the page only while the fold is open.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { saidInSql } from '../model-sql'

/** The text is written when somebody opens it. */
export function SqlBlock({ statements }: { statements: string[] }) {
  const { t } = useTranslation()
  const [isOpen, setOpen] = useState(false)
  // No statements would otherwise leave a lone semicolon to show.
  if (statements.length === 0) return null
  return (
    <details onToggle={({ currentTarget }) => setOpen(currentTarget.open)}>
      <summary>{t('database.er.viewSql')}</summary>
      {isOpen && <pre dir="ltr">{saidInSql(`${statements.join(';\n')};`)}</pre>}
    </details>
  )
}
