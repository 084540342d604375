/*
 * Shows a scan while it runs: the stages, what is being done, the folder and the latest routes. It
 * keeps no state, so what is seen changes only when the caller hands in another `scan`. Cancelling
 * is left to the caller too, through `onCancel`.
 */
import { useTranslation } from 'react-i18next'
import { RequestMark } from '../../request/request-mark'
import { Button } from '../../ui-kit/button'
import { Spinner } from '../../ui-kit/spinner'
import { FolderPath } from './folder-path'
import type { LiveScan } from './live-scan'

/**
 * Translation keys in the order of their display. The first is marked as the current step whatever
 * `phase` says, so a key put before it would take over that mark.
 */
const stages = ['scanFlow.stageAst', 'scanFlow.stageReview', 'scanFlow.stageCreate'] as const
/**
 * Only the end of the list is drawn: of 30 routes these are the 19th to the 30th, while the count
 * above them still says 30.
 */
const shownRoutes = 12

/** The routes arrive while the code is read. */
export function ScanningStep({ scan, onCancel }: { scan: LiveScan; onCancel: () => void }) {
  const { t } = useTranslation()
  // Method and path together are the React key of a row, so a pair should occur once among the
  // rows shown. An empty `discovered` shows a line of text in place of the list.
  const { root, phase, discovered } = scan
  return (
    <div className="kr-scan-step">
      <ol className="kr-scan-stages">
        {stages.map((stage, index) => (
          <li key={stage} aria-current={index === 0 ? 'step' : undefined}>
            {t(stage)}
          </li>
        ))}
      </ol>
      <div className="kr-scan-working">
        <Spinner />
        <div>
          <strong>{t('codeScan.scanning')}</strong>
          <span>{t(phase === 'extract' ? 'codeScan.progressExtract' : 'codeScan.progressAnalyze')}</span>
        </div>
        <Button onClick={onCancel}>{t('codeScan.cancelScan')}</Button>
      </div>
      <FolderPath path={root} />
      <div role="progressbar" className="kr-scan-progress" aria-label={t('codeScan.scanning')} />
      <section className="kr-scan-discovered">
        <header>
          <strong>{t('scanFlow.latestRoutes')}</strong>
          <span role="status">
            {discovered.length > 0 && t('scanFlow.discovered', { count: discovered.length })}
          </span>
        </header>
        {discovered.length > 0 ? (
          <>
            <ul>
              {discovered.slice(-shownRoutes).map(({ method, path }) => (
                <li key={`${method} ${path}`}>
                  <RequestMark protocol="http" method={method} />
                  <code title={path}>{path}</code>
                </li>
              ))}
            </ul>
            <p>{t('scanFlow.pendingCheck')}</p>
          </>
        ) : (
          <p>{t('codeScan.progressAnalyze')}</p>
        )}
      </section>
    </div>
  )
}
