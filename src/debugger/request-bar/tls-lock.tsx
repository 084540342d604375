/*
 * A lock button whose popover tells the state of the connection and offers to change it. It keeps
 * no state of its own: the texts, the icon and the button all follow `secure`, and they change
 * when the caller passes a new value.
 */
import { useTranslation } from 'react-i18next'
import { Button } from '../../ui-kit/button'
import { IconButton } from '../../ui-kit/icon-button'
import { Lock, LockOpen } from '../../ui-kit/icons'
import { Popover } from '../../ui-kit/popover'
import './tls-lock.css'

export interface TlsLockProps {
  secure: boolean
  /**
   * Gets the state that is wanted, not the present one: with `secure` true, a click passes false.
   */
  onToggle: (secure: boolean) => void
}

/** Shows whether a connection is encrypted, and switches it. */
export function TlsLock({ secure, onToggle }: TlsLockProps) {
  const { t } = useTranslation()
  // Names what is on, or what can be turned on.
  const title = t(secure ? 'debug.tls.enabledTitle' : 'debug.tls.enableTitle')
  return (
    <Popover
      title={title}
      className="kr-tls"
      trigger={
        <IconButton
          className="kr-tls-lock"
          icon={secure ? <Lock /> : <LockOpen />}
          label={t(secure ? 'debug.tls.enabledAria' : 'debug.tls.disabledAria')}
          title={title}
          data-secure={secure || undefined}
        />
      }
    >
      <p>{t(secure ? 'debug.tls.securedStatus' : 'debug.tls.unsecuredStatus')}</p>
      {!secure && <p>{t('debug.tls.enableDesc')}</p>}
      <Button size="xs" aria-pressed={secure} onClick={() => onToggle(!secure)}>
        {t(secure ? 'debug.tls.disable' : 'debug.tls.enable')}
      </Button>
    </Popover>
  )
}
