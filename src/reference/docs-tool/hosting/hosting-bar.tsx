/*
 * Shows the last message about publishing and, once there is a link, the buttons to take the
 * document back, to open its page or to copy that page's address. It keeps no state of its own:
 * all of it comes in as `Hosting`, and the result of copying goes back through `setStatus` to
 * appear where the other messages do.
 */
import { useTranslation } from 'react-i18next'
import { openExternal } from '../../../platform/open-external'
import { Button } from '../../../ui-kit/button'
import { copyText } from '../../../ui-kit/copy-text'
import { consoleAddress } from './cloud-address'
import type { Hosting } from './use-hosting'
import './hosting-bar.css'

/** Tells how publishing goes, and manages what is published. Nothing while there is nothing to tell. */
export function HostingBar({ link, isWaiting, status, setStatus, takeBack, cancel }: Hosting) {
  const { t } = useTranslation()
  // A message alone is enough to keep the bar, so it can still say that a document was unpublished
  // when the link is already gone.
  if (!link && !status && !isWaiting) return null

  async function copy(address: string) {
    setStatus(t((await copyText(address)) ? 'docs.hosting.copied' : 'docs.hosting.copyFailed'))
  }
  return (
    <div className="kr-hosting-bar">
      {(status || isWaiting) && <span role="status">{status || t('docs.hosting.continue')}</span>}
      {isWaiting && (
        <Button size="xs" onClick={cancel}>
          {t('common.cancel')}
        </Button>
      )}
      {link && (
        <>
          <Button size="xs" disabled={isWaiting} onClick={takeBack}>
            {t('docs.hosting.unpublish')}
          </Button>
          <Button size="xs" variant="ghost" onClick={() => void openExternal(consoleAddress(link))}>
            {t('docs.hosting.manage')}
          </Button>
          <Button size="xs" variant="ghost" onClick={() => void copy(consoleAddress(link))}>
            {t('docs.hosting.copy')}
          </Button>
          <small>{t('docs.hosting.manageHint')}</small>
        </>
      )}
    </div>
  )
}
