import { useTranslation } from 'react-i18next'
import { Notice } from '../../ui-kit/notice'
import { type DialectId, scriptStart } from '../core/sql/dialects'
import { saidInSql } from '../model-sql'
import { SqlButtons } from '../sql-buttons'

interface SyncScriptProps {
  tableName: string
  dialect: DialectId
  statements: string[]
}

/** What brings the live table towards its entity. The user runs it, never we. */
export function SyncScript({ tableName, dialect, statements }: SyncScriptProps) {
  const { t } = useTranslation()
  if (statements.length === 0) return <Notice variant="success">{t('database.live.noChanges')}</Notice>
  const script = saidInSql(`${scriptStart[dialect]}${statements.join(';\n')};`)
  return (
    <>
      <div className="kr-live-actions">
        <SqlButtons
          sql={script}
          name={`${tableName}_sync`}
          downloadLabel={t('database.live.syncDownloadSql')}
        />
      </div>
      <pre dir="ltr">{script}</pre>
      <p>{t('database.live.syncHint')}</p>
    </>
  )
}
