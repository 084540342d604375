import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { errorText } from '../../base/error-text'
import { said } from '../../locales/said'
import { Button } from '../../ui-kit/button'

/** For users who want to be an agent themselves, under the name of the card that they look at. */
export function ServerDownload({ agentName }: { agentName: unknown }) {
  const { t } = useTranslation()
  const [isExporting, setExporting] = useState(false)
  const [error, setError] = useState<string>()

  async function download() {
    setExporting(true)
    setError(undefined)
    try {
      const { downloadA2AServer } = await import('./server/download-a2a-server')
      downloadA2AServer(typeof agentName === 'string' ? agentName : '')
    } catch (failure) {
      setError(errorText(failure))
    }
    setExporting(false)
  }
  return (
    <details>
      <summary>{t('a2a.server')}</summary>
      <p>{t('a2a.serverHint')}</p>
      <Button size="xs" loading={isExporting} onClick={() => void download()}>
        {t('a2a.exportServer')}
      </Button>
      {error && <p role="alert">{said(error)}</p>}
    </details>
  )
}
