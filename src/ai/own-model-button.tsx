/*
 * Shows one account trigger built from the backend store, which it has filled once after mounting;
 * only an own model gives it a name and host, and a click starts connecting one.
 */
import { useEffect } from 'react'
import { useTranslation } from 'react-i18next'
import { AccountTrigger } from '../platform/account/account-trigger'
import { Sparkles } from '../ui-kit/icons'
import { connectModel, readBackend, useAiBackend } from './ai-backend'

/** Says which model of the user's answers, and leads to where that is changed. */
export function OwnModelButton() {
  const { t } = useTranslation()
  const backend = useAiBackend((state) => state.backend)
  useEffect(() => void readBackend().catch(() => {}), [])

  const own = backend?.kind === 'own' ? backend : undefined
  const name = own?.model ?? t('accountMenu.noService')
  // `URL` throws on an address without a scheme; `host` keeps a port, as in "localhost:8080".
  const detail = own ? new URL(own.address).host : t('aiModel.notConnected')
  return (
    <AccountTrigger
      avatar={<Sparkles />}
      name={name}
      detail={detail}
      aria-label={`${name} · ${detail}`}
      aria-haspopup="dialog"
      onClick={connectModel}
    />
  )
}
