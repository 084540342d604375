/*
 * First step of a scan: the user picks a folder here and sees which languages and frameworks are
 * supported. The folder, the picking state and any error come from the live scan, and the button
 * only starts chooseFolder, whose outcome returns through that same state. The one thing kept
 * locally is the language whose frameworks are listed, and it doesn't influence the scan.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { DesktopRequiredNotice } from '../../platform/desktop-required-notice'
import { Button } from '../../ui-kit/button'
import { FolderCode, Laptop, ListChecks, SearchCode } from '../../ui-kit/icons'
import { Notice } from '../../ui-kit/notice'
import { isCodeScanAvailable } from '../code-scan-service'
import { ServerFrameworkCatalog, ServerLanguageCatalog } from '../frameworks/catalogs'
import { ServerFrameworkChip } from '../frameworks/server-framework-chip'
import { frameworksByLanguage } from '../model/frameworks'
import { chooseFolder, type LiveScan } from './live-scan'

/**
 * Held as const so that each text keeps its literal type as a translation key; the text also
 * serves as the React key and so has to stay unique.
 */
const promises = [
  { text: 'codeScan.privacyAst', Icon: SearchCode },
  { text: 'codeScan.privacyLocal', Icon: Laptop },
  { text: 'codeScan.privacyReview', Icon: ListChecks },
] as const

export function IntroStep({ scan }: { scan: LiveScan }) {
  const { t } = useTranslation()
  // An empty root means that no folder is chosen. It switches the hint, the label of the button
  // and its variant together.
  const { root, isPicking, error } = scan
  // Where scanning isn't available, the button is disabled and a notice says why, while the rest
  // of the step stays readable.
  const isAvailable = isCodeScanAvailable()
  return (
    <div className="kr-scan-step">
      <p>{t('codeScan.intro')}</p>
      <div className="kr-scan-folder" data-chosen={root !== ''}>
        <FolderCode aria-hidden="true" />
        <div>
          <strong>{t('codeScan.folderLabel')}</strong>
          <span title={root || undefined}>
            {root ? <bdi dir="ltr">{root}</bdi> : t('codeScan.folderHint')}
          </span>
        </div>
        <Button
          variant={root ? 'secondary' : 'primary'}
          loading={isPicking}
          disabled={!isAvailable}
          onClick={() => void chooseFolder()}
        >
          {t(root ? 'codeScan.changeFolder' : 'codeScan.selectFolder')}
        </Button>
      </div>
      {!isAvailable && <DesktopRequiredNotice feature="codeScan" variant="warning" />}
      {error && <Notice variant="danger">{error}</Notice>}
      <SupportedFrameworks />
      <ul className="kr-scan-promises">
        {promises.map(({ text, Icon }) => (
          <li key={text}>
            <Icon aria-hidden="true" />
            {t(text)}
          </li>
        ))}
      </ul>
    </div>
  )
}

/** Only to look at: the scan finds out by itself. */
function SupportedFrameworks() {
  const { t } = useTranslation()
  // Starts with the first language of the catalog, which must therefore not be empty: the
  // assertion only quiets the type checker, and reading the id of a missing entry would throw.
  const [language, setLanguage] = useState(ServerLanguageCatalog[0]!.id)
  // Filters the catalog instead of mapping over the ids, so the chips keep the order of the
  // catalog. The summary still counts the whole catalog, whichever language is pressed.
  const frameworks = ServerFrameworkCatalog.filter(({ id }) => frameworksByLanguage[language].includes(id))
  return (
    <details className="kr-scan-details">
      <summary>
        {t('codeScan.supportedLanguages')} · {ServerLanguageCatalog.length} /{' '}
        {t('codeScan.supportedFrameworks')} · {ServerFrameworkCatalog.length}
      </summary>
      <div>
        <p>{t('codeScan.autoDetectHint')}</p>
        {/* biome-ignore lint/a11y/useSemanticElements: a fieldset brings a look of its own */}
        <div role="group" className="kr-scan-chips" aria-label={t('codeScan.supportedLanguages')}>
          {ServerLanguageCatalog.map((mark) => (
            <button
              key={mark.id}
              type="button"
              aria-pressed={mark.id === language}
              onClick={() => setLanguage(mark.id)}
            >
              <ServerFrameworkChip mark={mark} />
            </button>
          ))}
        </div>
        <strong>{t('codeScan.supportedFrameworks')}</strong>
        <div className="kr-scan-chips">
          {frameworks.map((mark) => (
            <ServerFrameworkChip key={mark.id} mark={mark} />
          ))}
        </div>
      </div>
    </details>
  )
}
