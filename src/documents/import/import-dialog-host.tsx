import { type ReactNode, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { useLocation, useNavigate } from 'react-router'
import { isLineDown } from '../../platform/line-state'
import { useCodeScanDialogOpenStore } from '../../platform/panels/code-scan-dialog-store'
import { useShortcut } from '../../platform/shortcuts/use-shortcut'
import { Modal } from '../../ui-kit/modal'
import { Notice } from '../../ui-kit/notice'
import { useDocumentStore } from '../use-document-store'
import { downloadImportFile, downloadTimeoutMs } from './download-import-file'
import { useImportNoticeStore } from './import-notice-store'
import { ImportSources } from './import-sources'
import { failureText, importNotice } from './import-texts'
import { ImportUrlForm } from './import-url-form'
import { openFile } from './open-file'
import { openFiles } from './open-files'
import { openImportEvent } from './open-import-dialog'
import { type ErrorText, urlErrorText } from './url-error-text'
import './import-dialog.css'

/** Brings an API in, from a file, a text or a URL. The application's root holds one. */
export function ImportDialogHost() {
  const { t } = useTranslation()
  const navigate = useNavigate()
  const { pathname } = useLocation()
  const [mode, setMode] = useState<'closed' | 'sources' | 'url'>('closed')
  const [isBusy, setBusy] = useState(false)
  const [error, setError] = useState<ErrorText | null>(null)
  const [url, setUrl] = useState('')
  const download = useRef<AbortController>(null)
  const body = useRef<HTMLDivElement>(null)
  /** Where a text or an address goes: the other ways in take a click anyway. */
  const first = () => body.current?.querySelector<HTMLElement>('textarea, input:not([type="file"])') ?? null
  useLayoutEffect(() => {
    // What is switched off meanwhile loses the focus, and so does the address when the other ways in take its place.
    if (isBusy || mode === 'closed' || document.activeElement !== document.body) return
    first()?.focus()
  }, [isBusy, mode])

  const show = (next: 'sources' | 'url') => {
    if (!isBusy) {
      setError(null)
      setMode(next)
    }
    return true
  }
  useShortcut('file.open', () => {
    openFile()
    return true
  })
  useShortcut('file.openFromUrl', () => show('url'))
  const begin = useEffectEvent(() => {
    setError(null)
    setMode('sources')
    // A dialog that was only just closed may simply stay, with the focus on what closed it.
    first()?.focus()
  })
  useEffect(() => {
    const open = () => begin()
    window.addEventListener(openImportEvent, open)
    return () => window.removeEventListener(openImportEvent, open)
  }, [])
  useEffect(() => () => download.current?.abort(), [])

  function close() {
    // An import that has begun goes on to its end; only a download can be left. But nobody knows how long a break lasts.
    if (isBusy && !download.current && !isLineDown()) return
    download.current?.abort()
    setMode('closed')
  }

  /** Whoever brings a document into a tool wants to see it there. */
  function finish() {
    setMode('closed')
    if (pathname === '/' || pathname === '/quality') void navigate('/spec')
  }

  // Chosen here or dropped on the window, an import ends in the same place.
  const finishImport = useEffectEvent(finish)
  useEffect(
    () =>
      useImportNoticeStore.subscribe(({ notice }, before) => {
        if (notice?.kind === 'success' && notice !== before.notice) finishImport()
      }),
    [],
  )

  async function bringIn(files: File[], address?: string) {
    const { importFiles } = await import('./import-files')
    const outcome = await importFiles(files, address)
    if (outcome.failures.length > 0) {
      const texts = outcome.failures.map((failure) => {
        const text = failureText(failure, t)
        return failure.name ? `${failure.name}: ${text}` : text
      })
      setError({ title: texts.join('；') })
      setMode((shown) => (shown === 'closed' ? 'sources' : shown))
      return
    }
    const notice = importNotice(outcome, t)
    if (notice) useImportNoticeStore.getState().report(notice)
  }

  async function importChosen(files: File[] | Promise<File[]>) {
    if (isBusy) return
    setBusy(true)
    setError(null)
    try {
      await bringIn(await files)
    } finally {
      setBusy(false)
    }
  }

  async function openWithHost() {
    setMode('closed')
    // What could not be opened is told there, too.
    if ((await openFiles()) || useDocumentStore.getState().error) finish()
  }

  async function importUrl(address: string) {
    if (isBusy) return
    const own = new AbortController()
    download.current = own
    setBusy(true)
    setError(null)
    let hasTimedOut = false
    const timer = setTimeout(() => {
      hasTimedOut = true
      own.abort()
    }, downloadTimeoutMs)
    try {
      const file = await downloadImportFile(address, own.signal)
      clearTimeout(timer)
      download.current = null
      await bringIn([file], address.trim())
    } catch (failure) {
      // Whoever closed the dialog wants to hear no more of it.
      if (!own.signal.aborted || hasTimedOut) setError(urlErrorText(failure, t))
    } finally {
      clearTimeout(timer)
      if (download.current === own) download.current = null
      setBusy(false)
    }
  }

  return (
    <Modal
      open={mode !== 'closed'}
      onClose={close}
      initialFocusEl={first}
      title={t(mode === 'url' ? 'shortcuts.actions.file.openFromUrl' : 'workspace.importWelcomeTitle')}
    >
      <div ref={body} className="kr-import-dialog" aria-busy={isBusy}>
        {mode === 'url' ? (
          <ImportUrlForm
            url={url}
            onChange={setUrl}
            isBusy={isBusy}
            onSubmit={() => importUrl(url)}
            onCancel={close}
          />
        ) : (
          <ImportSources
            isBusy={isBusy}
            onFiles={importChosen}
            onOpen={window.shellApi?.seesFilePaths === false ? openWithHost : undefined}
            onUrl={(address) => {
              show('url')
              if (!address) return
              setUrl(address)
              void importUrl(address)
            }}
            onScan={() => {
              setMode('closed')
              useCodeScanDialogOpenStore.getState().setOpen(true)
              void navigate('/spec')
            }}
          />
        )}
        {error && <ErrorNotice title={error.title}>{error.hint}</ErrorNotice>}
      </div>
    </Modal>
  )
}

const ErrorNotice = ({ title, children }: { title: string; children: ReactNode }) => (
  <Notice variant="danger" title={children ? title : undefined} className="kr-import-error">
    {children ?? title}
  </Notice>
)
