/*
 * Shows the button that publishes the active document or updates it, the last error, and a way to
 * the MCP address if the link has that enabled.
 */
import { useTranslation } from 'react-i18next'
import { said } from '../../../locales/said'
import { openExternal } from '../../../platform/open-external'
import { Button } from '../../../ui-kit/button'
import { useIsBlank } from '../active-text'
import { cloudOrigin, mcpAddress } from './cloud-address'
import type { Hosting } from './use-hosting'

/** Publishes the active document, where there is a Cloud to publish in. */
export function HostingControls({ link, isWaiting, error, publish }: Hosting) {
  const { t } = useTranslation()
  const isBlank = useIsBlank()
  // Waiting comes before the link in the choice of the label: during a run it tells of waiting,
  // afterwards it offers an update with a link and a first publication without one.
  return (
    <>
      {error && <span role="alert">{said(error)}</span>}
      {link?.mcpEnabled && (
        <Button variant="ghost" onClick={() => void openExternal(mcpAddress(link))}>
          MCP
        </Button>
      )}
      {cloudOrigin() && (
        <Button variant="primary" loading={isWaiting} disabled={isBlank} onClick={publish}>
          {isWaiting ? t('docs.cloud.waiting') : t(link ? 'docs.hosting.update' : 'docs.cloud.host')}
        </Button>
      )}
    </>
  )
}
