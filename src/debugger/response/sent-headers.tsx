import { Eye, EyeOff } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { mayNameSecret } from '../../base/secret-name'
import { redactSecrets } from '../../request/model/redact-secrets'
import type { SentRequest } from '../../request/model/sent-request'
import { KvTable } from '../../request/response/kv-table'
import { Button } from '../../ui-kit/button'
import './sent-headers.css'

const hidden = '••••••'

/** What really went out: after variables, scripts, signing and redirects. Somebody may look over one's shoulder. */
export function SentHeaders({ request: { method, url, headers } }: { request: SentRequest }) {
  const { t } = useTranslation()
  const [showsSecrets, setShowsSecrets] = useState(false)
  const hasSecrets = Object.keys(headers).some(mayNameSecret)
  const shown = Object.entries(headers).map(([name, value]) => [
    name,
    showsSecrets || !mayNameSecret(name) ? value : hidden,
  ])
  return (
    <section className="kr-sent-headers">
      <header>
        <h3>{t('debug.sentRequest')}</h3>
        {hasSecrets && (
          <Button
            size="xs"
            variant="ghost"
            leadingIcon={showsSecrets ? <EyeOff /> : <Eye />}
            onClick={() => setShowsSecrets(!showsSecrets)}
          >
            {t(showsSecrets ? 'debug.hideSecrets' : 'debug.showSecrets')}
          </Button>
        )}
      </header>
      <code>
        {method} {showsSecrets ? url : redactSecrets(url)}
      </code>
      <KvTable entries={Object.fromEntries(shown)} />
    </section>
  )
}
