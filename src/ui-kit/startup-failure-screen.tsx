import { useTranslation } from 'react-i18next'
import './startup-failure-screen.css'

/** The page's only content when it can't start. It relies on nothing that may have failed: texts or styles. */
export function StartupFailureScreen({ failure }: { failure: unknown }) {
  const { t } = useTranslation()
  const message = failure instanceof Error ? failure.message : String(failure || 'Unknown startup error')
  return (
    <main className="kr-startup-failure">
      <p>{t('startup.failed', 'Korrindal failed to start.')}</p>
      <pre>{message}</pre>
      <button type="button" onClick={() => location.reload()}>
        {t('common.reload', 'Reload')}
      </button>
    </main>
  )
}
