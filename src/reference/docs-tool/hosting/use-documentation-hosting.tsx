/*
 * Builds the two pieces of the hosting interface from one call of `useHosting`, so the toolbar
 * buttons and the bar below them show the same link, status and waiting state. The toolbar piece
 * starts hosting and shows its error; the bar tells how it goes, offers to cancel while it is
 * waiting, and manages a document that has a link. Neither keeps state of its own.
 */
import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import { useDocumentStore } from '../../../documents/use-document-store'
import { openExternal } from '../../../platform/open-external'
import { Button } from '../../../ui-kit/button'
import { copyText } from '../../../ui-kit/copy-text'
import { cloudOrigin, consoleAddress, mcpAddress } from './cloud-address'
import { type Hosting, useHosting } from './use-hosting'
import './hosting.css'

/**
 * Publishes the active document. `controls` stand in the tool's toolbar, before its download menu; `bar` stands below
 * the toolbar and is nothing while there is nothing to tell.
 */
export function useDocumentationHosting(): { controls: ReactNode; bar: ReactNode } {
  const hosting = useHosting()
  const { link, status, isWaiting } = hosting
  return {
    controls: <HostingControls {...hosting} />,
    bar: (link || status || isWaiting) && <HostingBar {...hosting} />,
  }
}

function HostingControls({ link, isWaiting, error, hostDocumentation }: Hosting) {
  const { t } = useTranslation()
  // The selector boils the text down to a boolean, so typing draws the button anew only when the
  // text turns blank or stops being so. No active document counts as blank, as does one of spaces
  // and line breaks.
  const isBlank = useDocumentStore(
    ({ documents, activeId }) => !/\S/.test(documents.find(({ id }) => id === activeId)?.value ?? ''),
  )
  return (
    <>
      {error && <span role="alert">{error}</span>}
      {link?.mcpEnabled && (
        <Button variant="ghost" onClick={() => void openExternal(mcpAddress(link))}>
          MCP
        </Button>
      )}
      {/* Without a Cloud there is nothing to offer. */}
      {cloudOrigin() && (
        <Button
          variant="brand"
          loading={isWaiting}
          disabled={isBlank}
          onClick={() => void hostDocumentation()}
        >
          {isWaiting ? t('docs.cloud.waiting') : t(link ? 'docs.hosting.update' : 'docs.cloud.host')}
        </Button>
      )}
    </>
  )
}

function HostingBar({ link, isWaiting, status, setStatus, hostDocumentation, cancel }: Hosting) {
  const { t } = useTranslation()

  // The outcome goes through `setStatus` into the shared state, so it takes the place of whatever
  // status the bar showed before.
  async function copy(address: string) {
    setStatus(t((await copyText(address)) ? 'docs.hosting.copied' : 'docs.hosting.copyFailed'))
  }
  // A status comes before the general hint to continue, which fills in only while waiting with an
  // empty status.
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
          <Button size="xs" disabled={isWaiting} onClick={() => void hostDocumentation('unpublish')}>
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
