import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { isOwnWindow } from '../platform/is-desktop'
import { Button } from '../ui-kit/button'
import { Modal } from '../ui-kit/modal'
import { useCopy } from '../ui-kit/use-copy'

/** Opens what the host can't open in the user's browser; where that is refused, the user gets the address. */
export function AddressToOpen() {
  const { t } = useTranslation()
  const [address, setAddress] = useState<string>()
  const { outcome, copy } = useCopy(1600)
  useEffect(() => window.shellApi?.onAddress(({ url }) => opensInTab(url) || setAddress(url)), [])
  const close = () => setAddress(undefined)
  return (
    <Modal
      open={address !== undefined}
      onClose={close}
      size="md"
      title={t('hostQuestions.openAddress.title')}
      closeLabel={t('common.close')}
      footer={
        <>
          <Button onClick={() => void copy(address!)}>
            {t(outcome === 'copied' ? 'ci.copied' : 'ci.copy')}
          </Button>
          <Button variant="primary" onClick={close}>
            {t('common.close')}
          </Button>
        </>
      }
    >
      <p>{t('hostQuestions.openAddress.text')}</p>
      <a
        href={address}
        target="_blank"
        rel="noreferrer"
        dir="ltr"
        style={{ overflowWrap: 'anywhere' }}
        onClick={close}
      >
        {address}
      </a>
    </Modal>
  )
}

/** Our own window is no browser for other pages, and a browser opens only what the user has just asked for. */
function opensInTab(url: string): boolean {
  const tab = isOwnWindow() ? null : window.open('', '_blank')
  if (!tab) return false
  tab.opener = null
  tab.location.href = url
  return true
}
