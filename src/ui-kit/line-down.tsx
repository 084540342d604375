import { useTranslation } from 'react-i18next'
import { EmptyState } from './empty-state'
import { CloudOff } from './icons'

/** Stands for what can't be shown, or known, before the line is back. */
export function LineDown() {
  const { t } = useTranslation()
  return (
    <EmptyState icon={<CloudOff />} title={t('shell.line.down')} description={t('shell.line.downText')} />
  )
}
