/*
 * Shows where data is kept and how much room it takes, in one of two forms. On the desktop the
 * host is asked for files and sizes whenever the view becomes visible, and files can be revealed
 * or their folder opened in a terminal. In a browser the entries of local storage are read once
 * and added up here. Both forms are drawn from the same small parts for groups, rows and the
 * total.
 */
import { type ReactNode, useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { formatBytes } from '../../base/byte-size'
import { errorText } from '../../base/error-text'
import { granted } from '../../bridge/answers'
import type { StorageInfo } from '../../bridge/services/workspace'
import { useDocumentLocation } from '../../documents/use-document-location'
import { said } from '../../locales/said'
import { isDesktop } from '../../platform/is-desktop'
import { tellFailure } from '../../platform/tell-failure'
import { EmptyState } from '../../ui-kit/empty-state'
import { IconButton } from '../../ui-kit/icon-button'
import { Database, FolderOpen, SquareTerminal } from '../../ui-kit/icons'
import { useKeepAliveVisible } from '../../ui-kit/keep-alive'
import { browserStorage } from './browser-storage'
import './storage-view.css'

/** Where the user's data lies, and how much room it takes. */
export function StorageView() {
  // The platform decides which component is mounted, so the desktop bridge is called only where
  // the first one is drawn.
  return <div className="kr-storage">{isDesktop() ? <OnDisk /> : <InBrowser />}</div>
}

/**
 * Sets which personal rows are drawn and in what order. A file that the host reports under another
 * key gets no row, and each key here needs the texts `storage.personal.<key>.name` and `.desc`.
 */
const personalKeys = ['appSettings', 'aiConfig', 'records', 'chatSessions', 'databaseProfiles', 'others']

function OnDisk() {
  const { t } = useTranslation()
  const { canReveal, revealDocument, openInTerminal } = useDocumentLocation()
  const [info, setInfo] = useState<StorageInfo>()
  // Undefined means that nothing failed. A failure with an empty text still counts as one and is
  // shown with the general message, which is why the checks below compare with undefined.
  const [error, setError] = useState<string>()
  const isVisible = useKeepAliveVisible()
  useEffect(() => {
    // Nothing is asked while hidden. On return the effect runs again, and the earlier figures stay
    // on screen until the new answer replaces them.
    if (!isVisible) return
    window
      .workspaceApi!.getStorageInfo()
      .then((answer) => {
        // Unwrapped before the error is cleared: if `granted` throws, the next line is skipped and
        // the catch puts the failure in place.
        setInfo(granted(answer))
        setError(undefined)
      })
      .catch((failure: unknown) => setError(errorText(failure)))
  }, [isVisible])

  const missing = (textKey: string) => ` (${t(textKey)})`
  // Error and figures don't exclude each other: if a later request fails, the message stands above
  // the last known figures. The loading text shows only before there is either. In the document
  // rows `sizeBytes` comes after the spread file so that it wins, and a missing file shows a dash
  // whatever size was reported for it.
  return (
    <>
      <Introduction title={t('storage.title')}>{t('storage.desc')}</Introduction>
      {error !== undefined && <p role="alert">{error ? said(error) : t('storage.loadError')}</p>}
      {!info && error === undefined && <p role="status">{t('storage.loading')}</p>}
      {info && (
        <>
          <Group
            title={t('storage.workspaceGroup')}
            action={
              canReveal && (
                <IconButton
                  icon={<FolderOpen />}
                  label={t('storage.openDataFolder')}
                  onClick={() => void tellFailure(window.workspaceApi!.revealFile())}
                />
              )
            }
          >
            <Row
              name={t('storage.workspaceYamlName')}
              description={t('storage.workspaceYamlDesc')}
              {...info.workspaceYaml}
            />
            {info.documents.map(({ id, name, exists, ...file }) => (
              <Row
                key={id}
                name={name + (exists ? '' : missing('storage.missing'))}
                description={t('storage.documentDesc')}
                {...file}
                sizeBytes={exists ? file.sizeBytes : undefined}
              >
                <IconButton
                  icon={<SquareTerminal />}
                  label={t('storage.openInTerminal')}
                  disabled={!exists}
                  onClick={() => void openInTerminal(id)}
                />
                {canReveal && (
                  <IconButton
                    icon={<FolderOpen />}
                    label={t('storage.revealDocument')}
                    disabled={!exists}
                    onClick={() => void revealDocument(id)}
                  />
                )}
              </Row>
            ))}
          </Group>
          <Group title={t('storage.personalGroup')}>
            {personalKeys.map((key) => {
              // May find nothing. Then the row has no path and a dash for its size, but no "not
              // created" note, as that needs a reported file whose `exists` is false.
              const file = info.personalFiles.find((known) => known.key === key)
              return (
                <Row
                  key={key}
                  name={
                    t(`storage.personal.${key}.name`) +
                    (file?.exists === false ? missing('storage.notCreated') : '')
                  }
                  description={t(`storage.personal.${key}.desc`)}
                  path={file?.path}
                  sizeBytes={file?.exists ? file.sizeBytes : undefined}
                />
              )
            })}
          </Group>
          <Total bytes={info.totalBytes} />
        </>
      )}
    </>
  )
}

function InBrowser() {
  const { t } = useTranslation()
  // Passed uncalled, so React reads the storage on the first render only. Later changes to it
  // don't show while this component stays mounted.
  const [entries] = useState(browserStorage)
  // The sum starts at 0, so an empty list still gets a total, below the empty state.
  return (
    <>
      <Introduction title={t('storage.browserTitle')}>{t('storage.browserDesc')}</Introduction>
      <Group title={t('storage.browserGroup')}>
        {entries.map(({ key, sizeBytes }) => (
          <Row key={key} name={key} sizeBytes={sizeBytes} />
        ))}
      </Group>
      {entries.length === 0 && <EmptyState size="compact" icon={<Database />} title={t('storage.empty')} />}
      <Total bytes={entries.reduce((total, { sizeBytes }) => total + sizeBytes, 0)} />
    </>
  )
}

const Introduction = ({ title, children }: { title: string; children: string }) => (
  <>
    <h2>{title}</h2>
    <p>{children}</p>
  </>
)

interface GroupProps {
  title: string
  action?: ReactNode
  children: ReactNode
}

/**
 * The children go straight into a `ul`, so they should be list items such as `Row`.
 */
const Group = ({ title, action, children }: GroupProps) => (
  <section>
    <header>
      <h3>{title}</h3>
      {action}
    </header>
    <ul>{children}</ul>
  </section>
)

interface RowProps {
  name: string
  description?: string
  /**
   * Null and absent are alike: no path is drawn.
   */
  path?: string | null
  /** Absent for what does not exist. */
  sizeBytes?: number
  children?: ReactNode
}

/**
 * Compares with undefined rather than testing for truth, so an empty file with 0 bytes shows its
 * size and only an absent one shows the dash.
 */
const Row = ({ name, description, path, sizeBytes, children }: RowProps) => (
  <li>
    <div>
      <strong>{name}</strong>
      {description && <span>{description}</span>}
      {path && <code title={path}>{path}</code>}
    </div>
    <span>{sizeBytes === undefined ? '—' : formatBytes(sizeBytes)}</span>
    {children}
  </li>
)

/**
 * Takes the sum ready-made: the host's own figure on the desktop, the added entries in a browser.
 */
function Total({ bytes }: { bytes: number }) {
  const { t } = useTranslation()
  return <footer>{t('storage.total', { size: formatBytes(bytes) })}</footer>
}
