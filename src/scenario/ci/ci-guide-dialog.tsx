/*
 * Shows a modal with one tab for each entry of `ciProviders`, from which a user takes a
 * configuration and the test program that it runs. Whether the modal is open and which provider is
 * chosen live in the store behind `useCiGuideStore`, so code outside can change both, as
 * `verifyInTerminal` does when it closes the guide after requesting its command. `CiGuideDialog`
 * builds the tabs, `Guide` fills one of them, and `Configuration` renders the file of that
 * provider.
 */
import { useTranslation } from 'react-i18next'
import { onOfficialSite, organizationPage } from '../../base/web-addresses'
import { DesktopRequiredNotice } from '../../platform/desktop-required-notice'
import { downloadFrom, downloadText } from '../../platform/files/download'
import { isDesktop } from '../../platform/is-desktop'
import { openExternal } from '../../platform/open-external'
import { type CiProvider, useCiGuideStore } from '../../platform/panels/ci-guide-store'
import { Button } from '../../ui-kit/button'
import { Check, Copy, Download, ExternalLink, SquareTerminal } from '../../ui-kit/icons'
import { Modal } from '../../ui-kit/modal'
import { Notice } from '../../ui-kit/notice'
import { Tabs } from '../../ui-kit/tabs'
import { useCopy } from '../../ui-kit/use-copy'
import { ciProviders } from './ci-providers'
import { verifyInTerminal } from './verify-in-terminal'
import './ci-guide-dialog.css'

/**
 * `name` is both the React key and the end of a translation key, so a new entry needs a text under
 * `ci.<name>`. One whose address is empty gets no button.
 */
const links = [
  { name: 'website', url: onOfficialSite('/specprobe/') },
  { name: 'docs', url: onOfficialSite('/docs/specprobe/introduction/') },
  { name: 'github', url: organizationPage },
]

/** How to test the document's operations with every push. */
export function CiGuideDialog() {
  const { t } = useTranslation()
  const { open, provider, setProvider, close } = useCiGuideStore()
  // `Object.entries` widens the keys to plain strings. The casts hold because the record is typed
  // by `CiProvider`, and its order is the order of the tabs.
  const pages = Object.entries(ciProviders).map(([value, { label }]) => ({
    value,
    label,
    content: <Guide provider={value as CiProvider} />,
  }))
  return (
    <Modal
      open={open}
      onClose={close}
      size="lg"
      title={t('ci.title')}
      description={t('ci.description')}
      footer={<Button onClick={close}>{t('common.close')}</Button>}
    >
      <Tabs
        pages={pages}
        defaultValue={provider}
        onValueChange={(value) => setProvider(value as CiProvider)}
        ariaLabel={t('ci.title')}
      />
    </Modal>
  )
}

/**
 * The terminal button has to stay disabled outside the desktop app, because `verifyInTerminal`
 * uses the APIs on `window` without testing that they exist.
 */
function Guide({ provider }: { provider: CiProvider }) {
  const { t } = useTranslation()
  return (
    <div className="kr-ci-guide">
      <ol>
        {['step1', 'step2', 'step3', 'step4'].map((step) => (
          <li key={step}>{t(`ci.${step}`)}</li>
        ))}
      </ol>
      <Notice>{t('ci.scopeNote')}</Notice>
      {provider === 'jenkins' && <Notice>{t('ci.noteJenkins')}</Notice>}
      <Configuration provider={provider} />
      <footer>
        <Button
          leadingIcon={<Download />}
          onClick={() => downloadFrom('/specprobe/specprobe.mjs', 'specprobe.mjs')}
        >
          {t('ci.downloadProgram')}
        </Button>
        {links.map(
          ({ name, url }) =>
            url && (
              <Button
                key={name}
                variant="ghost"
                leadingIcon={<ExternalLink />}
                onClick={() => void openExternal(url)}
              >
                {t(`ci.${name}`)}
              </Button>
            ),
        )}
        <Button
          variant="primary"
          leadingIcon={<SquareTerminal />}
          disabled={!isDesktop()}
          title={isDesktop() ? undefined : t('aiChat.host.desktopOnlyAction')}
          onClick={() => void verifyInTerminal()}
        >
          {t('ci.localVerify')}
        </Button>
      </footer>
      {!isDesktop() && <DesktopRequiredNotice feature="localVerify" />}
    </div>
  )
}

function Configuration({ provider }: { provider: CiProvider }) {
  const { t } = useTranslation()
  const { fileName, config } = ciProviders[provider]
  const { outcome, copy } = useCopy(1600)
  const isCopied = outcome === 'copied'
  // The two `.yml` files get a type of their own, while `Jenkinsfile` leaves the choice to
  // `downloadText`. The download below keeps only the last part of the path:
  // `.github/workflows/api-tests.yml` is saved as `api-tests.yml`, so the heading has to tell
  // where it belongs.
  const type = fileName.endsWith('.yml') ? 'text/yaml;charset=utf-8' : undefined
  return (
    <section aria-label={fileName}>
      <header>
        <code>{fileName}</code>
        <Button size="xs" leadingIcon={isCopied ? <Check /> : <Copy />} onClick={() => void copy(config)}>
          {t(isCopied ? 'ci.copied' : 'ci.copy')}
        </Button>
        <Button
          size="xs"
          leadingIcon={<Download />}
          onClick={() => downloadText(fileName.split('/').at(-1)!, config, type)}
        >
          {t('ci.downloadFile')}
        </Button>
      </header>
      <pre>{config}</pre>
    </section>
  )
}
