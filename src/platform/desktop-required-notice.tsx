/*
 * Shows a notice in place of a feature that a browser tab cannot offer, with buttons to the
 * download and to a tutorial. The feature's key picks a translation key and a documentation page
 * from one table, and `onOfficialSite` turns the paths into addresses that `openExternal` opens on
 * a click. The buttons depend on both addresses; the text is shown either way.
 */
import { useTranslation } from 'react-i18next'
import { onOfficialSite } from '../base/web-addresses'
import { Button } from '../ui-kit/button'
import { Download, ExternalLink } from '../ui-kit/icons'
import { Notice } from '../ui-kit/notice'
import { openExternal } from './open-external'
import './desktop-required-notice.css'

/** Why each feature needs the desktop application, and the page of the documentation that shows it. */
const features = {
  import: { text: 'import.fail.desktop', page: 'introduction' },
  proxy: { text: 'settings.proxy.mode.descriptionBrowser', page: 'settings' },
  certificates: { text: 'settings.certificates.browserNote', page: 'settings' },
  oauth2: { text: 'auth.oauth2.desktopOnlyTitle', page: 'debug' },
  terminal: { text: 'panels.terminalClientOnlyTip', page: 'introduction' },
  database: { text: 'database.live.desktopDesc', page: 'data-model' },
  mock: { text: 'mockServer.desktopNotice', page: 'mock-server' },
  quality: { text: 'quality.desktopRequired', page: 'code-quality' },
  codeScan: { text: 'desktopRequired.codeScanBody', page: 'code-to-openapi' },
  devMcp: { text: 'desktopRequired.devMcpBody', page: 'coding-agent' },
  discovery: { text: 'debug.discovery.desktopRequired', page: 'debug' },
  aiModel: { text: 'aiModel.desktopOnly', page: 'introduction' },
  localVerify: { text: 'desktopRequired.localVerifyBody', page: 'contract-example' },
}

export interface DesktopRequiredNoticeProps {
  /**
   * The keys of the table are the type, so a new feature needs just an entry there, and a misspelt
   * one does not compile.
   */
  feature: keyof typeof features
  variant?: 'info' | 'warning'
  className?: string
}

/** Stands in a browser tab where a feature would be that needs the host. */
export function DesktopRequiredNotice({ feature, variant, className }: DesktopRequiredNoticeProps) {
  const { t } = useTranslation()
  // For 'database' this gives the text `database.live.desktopDesc` and the page 'data-model',
  // which makes the path /docs/client/data-model/ below.
  const { text, page } = features[feature]
  // Either address may be missing; then both buttons are left out together and the notice keeps
  // its title and text.
  const download = onOfficialSite('/download.html')
  const tutorial = onOfficialSite(`/docs/client/${page}/`)
  return (
    <Notice variant={variant} className={className} title={t('desktopRequired.title')}>
      {t(text)}
      {download && tutorial && (
        <div className="kr-desktop-required-links">
          <Button
            variant="primary"
            size="xs"
            leadingIcon={<Download />}
            onClick={() => openExternal(download)}
          >
            {t('desktopRequired.download')}
          </Button>
          <Button
            variant="ghost"
            size="xs"
            leadingIcon={<ExternalLink />}
            onClick={() => openExternal(tutorial)}
          >
            {t('desktopRequired.tutorial')}
          </Button>
        </div>
      )}
    </Notice>
  )
}
