/*
 * Shows a hint with a button to the certificate settings if the operation's sign-in calls for
 * mutual TLS and no stored certificate fits the host.
 */
import { useContext } from 'react'
import { useTranslation } from 'react-i18next'
import { signInWays } from '../../openapi/reading/sign-in'
import { useAppSettingsStore } from '../../platform/settings/settings-store'
import { SettingFocusContext } from '../../request/setting-focus'
import { Button } from '../../ui-kit/button'
import { ShieldCheck } from '../../ui-kit/icons'
import type { DebugSession } from '../session/debug-session'
import './sign-in-bar.css'

/** Leads to the settings where the document asks for a client certificate, and there is none for the server. */
export function CertificateBar({ session }: { session: Pick<DebugSession, 'parsed' | 'baseUrl'> }) {
  const { t } = useTranslation()
  const { open } = useContext(SettingFocusContext)
  const { doc, op } = session.parsed
  const host = URL.canParse(session.baseUrl) ? new URL(session.baseUrl).hostname : ''
  const hasCertificate = useAppSettingsStore(({ settings }) =>
    settings.tls.clientCertificates.some((entry) => entry.host === '*' || entry.host === host),
  )
  // Only the first way to sign in counts. Without any, the empty default leads to no bar.
  const [way = []] = signInWays(doc, { operation: op })
  if (hasCertificate || !way.some(({ scheme }) => scheme.type === 'mutualTLS')) return null
  return (
    <section className="kr-sign-in-bar" aria-label={t('docsViewer.clientCertificate')}>
      <ShieldCheck aria-hidden="true" />
      <span>{t('responseError.clientCertificateRequired')}</span>
      <Button size="xs" onClick={() => open('certificates')}>
        {t('responseError.openSettings')}
      </Button>
    </section>
  )
}
