/*
 * Shows how far the host has got in reading a project, as text and as a bar. While mounted, it
 * writes each report of the host into the shared review store and draws itself from that same
 * state, so other readers of the store see the same progress.
 */
import { useEffect } from 'react'
import { useTranslation } from 'react-i18next'
import { numberText } from '../../locales/written'
import { useReviewProject } from './review-project'
import '../../platform/progress.css'
import './scan-panel.css'

/**
 * How far the host is with reading the project.
 *
 * @param isQuiet only a line: somebody reads what is below it
 */
export function ScanPanel({ isQuiet = false }: { isQuiet?: boolean }) {
  const { t } = useTranslation()
  const { phase, completed, total } = useReviewProject((state) => state.scanProgress)
  // React takes what the subscription returns as the cleanup of this effect; the empty list
  // subscribes once per mount.
  useEffect(
    () => window.qualityApi?.onScanProgress((scanProgress) => useReviewProject.setState({ scanProgress })),
    [],
  )
  const text = t(`qualityReview.scanPhase.${phase}`)
  // A total of null or 0 gives no share, which also avoids dividing by zero. Rounding down keeps
  // 100% for the very end: 199 of 200 shows 99%.
  const share = total ? ` · ${Math.floor((100 * completed) / total)}%` : ''
  return (
    <section className="kr-scan" role="status" data-quiet={isQuiet || undefined}>
      <h2>{t('qualityReview.scanning')}</h2>
      <p>{text}</p>
      <progress
        className="kr-progress"
        aria-label={text}
        {...(total ? { max: total, value: completed } : {})}
      />
      <small>{total === null ? '…' : `${numberText(completed)} / ${numberText(total)}${share}`}</small>
    </section>
  )
}
