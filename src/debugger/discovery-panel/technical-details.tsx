/*
 * Folds technical lines away under a summary; each line is its own React key, which presumes that
 * they differ.
 */
import { useTranslation } from 'react-i18next'
import { said } from '../../locales/said'

export function TechnicalDetails({ lines }: { lines: readonly string[] }) {
  const { t } = useTranslation()
  return (
    <details className="kr-discovery-details">
      <summary>{t('debug.discovery.technicalDetails')}</summary>
      {lines.map((line) => (
        <p key={line}>{said(line)}</p>
      ))}
    </details>
  )
}
