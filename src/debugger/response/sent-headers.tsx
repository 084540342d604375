import { type ReactNode, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { mayNameSecret } from '../../base/secret-name'
import { redactSecrets } from '../../request/model/redact-secrets'
import type { SentRequest } from '../../request/model/sent-request'
import { KvTable } from '../../request/response/kv-table'
import { SecretsToggle } from '../secrets-toggle'
import './sent-headers.css'

const hidden = '••••••'

interface GuardedTableProps {
  title: string
  entries: Record<string, unknown>
  isSecret: (name: string) => boolean
  children?: (showsSecrets: boolean) => ReactNode
}

/** Names and values, of which some are seen only by those who ask. */
function GuardedTable({ title, entries, isSecret, children }: GuardedTableProps) {
  const [showsSecrets, setShowsSecrets] = useState(false)
  const shown = Object.entries(entries).map(([name, value]) => [
    name,
    showsSecrets || !isSecret(name) ? value : hidden,
  ])
  return (
    <section className="kr-sent-headers">
      <header>
        <h3>{title}</h3>
        {Object.keys(entries).some(isSecret) && (
          <SecretsToggle shows={showsSecrets} onChange={setShowsSecrets} />
        )}
      </header>
      {children?.(showsSecrets)}
      <KvTable entries={Object.fromEntries(shown)} />
    </section>
  )
}

/** What really went out: after variables, scripts, signing and redirects. */
export function SentHeaders({ request: { method, url, headers } }: { request: SentRequest }) {
  const { t } = useTranslation()
  return (
    <GuardedTable title={t('debug.sentRequest')} entries={headers} isSecret={mayNameSecret}>
      {(showsSecrets) => (
        <code>
          {method} {showsSecrets ? url : redactSecrets(url)}
        </code>
      )}
    </GuardedTable>
  )
}

/** What the server will get back with the next request. */
export function KeptCookies({ cookies }: { cookies: Record<string, string> }) {
  const { t } = useTranslation()
  return <GuardedTable title={t('debug.tabCookies')} entries={cookies} isSecret={() => true} />
}
