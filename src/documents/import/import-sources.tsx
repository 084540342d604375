import { type ReactNode, useEffect, useEffectEvent, useId, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { textBlob } from '../../base/text-blob'
import { DesktopRequiredNotice } from '../../platform/desktop-required-notice'
import { Form } from '../../platform/form'
import { Button } from '../../ui-kit/button'
import { FolderCode, FolderOpen, Laptop, Link2, Server } from '../../ui-kit/icons'
import { TextArea } from '../../ui-kit/text-area'
import { importableFiles } from './open-file'

interface ImportSourcesProps {
  isBusy: boolean
  onFiles: (files: File[] | Promise<File[]>) => void
  /** Opens files of the machine that Korrindal runs on, when the user sits at another one. */
  onOpen?: () => void
  /** Gets the address when it is known already. */
  onUrl: (address?: string) => void
  /** The API is to be read from its source code. */
  onScan: () => void
}

const anyFormat = 'OpenAPI / Swagger · Postman Collection · cURL'

/** Texts beyond this are not put into a field. */
const longestShown = 100_000

/** Where an API may come from. What a file or text is, its content tells. */
export function ImportSources({ isBusy, onFiles, onOpen, onUrl, onScan }: ImportSourcesProps) {
  const { t } = useTranslation()
  const fieldId = useId()
  const [text, setText] = useState('')
  const canConvert = window.importApi !== undefined

  function importText(pasted: string) {
    const address = /^\s*(https?:\/\/\S+)\s*$/i.exec(pasted)?.[1]
    if (address) onUrl(address)
    else onFiles(fileOf(pasted).then((file) => [file]))
  }

  /** Wherever the keyboard is: whoever has copied something pastes it at once. */
  const paste = useEffectEvent((event: ClipboardEvent) => {
    const pasted = event.clipboardData?.getData('text') ?? ''
    // Whoever adds to a text imports it when it is complete.
    if (isBusy || text.trim() || !pasted.trim()) return
    event.preventDefault()
    setText(pasted.length > longestShown ? '' : pasted)
    importText(pasted)
  })
  useEffect(() => {
    // Its dialog has all keys, but the focus need not be in this form.
    document.addEventListener('paste', paste)
    return () => document.removeEventListener('paste', paste)
  }, [])

  return (
    <Form
      name="import"
      className="kr-import-sources"
      onSubmit={(event) => {
        event.preventDefault()
        importText(text)
      }}
    >
      <div className="kr-import-files">
        {onOpen ? (
          <>
            <button type="button" className="kr-import-file" disabled={isBusy} onClick={onOpen}>
              <SourceFace icon={<Server />} title={t('import.onServer')} note={anyFormat} />
            </button>
            <FileSource
              icon={<Laptop />}
              title={t('import.onThisComputer')}
              note={anyFormat}
              disabled={isBusy}
              onFiles={onFiles}
            />
          </>
        ) : (
          <FileSource
            icon={<FolderOpen />}
            title={t('shortcuts.actions.file.open')}
            note={anyFormat}
            disabled={isBusy}
            onFiles={onFiles}
          />
        )}
        <button type="button" className="kr-import-file" disabled={isBusy} onClick={onScan}>
          <SourceFace icon={<FolderCode />} title={t('codeScan.menuTitle')} note={t('codeScan.folderHint')} />
        </button>
      </div>
      <label className="kr-import-label" htmlFor={fieldId}>
        {t('import.paste.label')}
      </label>
      <TextArea
        id={fieldId}
        className="kr-text-area kr-import-text"
        rows={3}
        value={text}
        disabled={isBusy}
        spellCheck={false}
        placeholder={t('import.paste.placeholder')}
        onChange={(event) => setText(event.target.value)}
      />
      <div className="kr-import-actions">
        <Button variant="ghost" leadingIcon={<Link2 />} disabled={isBusy} onClick={() => onUrl()}>
          {t('shortcuts.actions.file.openFromUrl')}
        </Button>
        <span className="kr-import-space" />
        <Button type="submit" variant="primary" loading={isBusy} disabled={!text.trim()}>
          {t(isBusy ? 'import.importing' : 'import.paste.action')}
        </Button>
      </div>
      {!canConvert && <DesktopRequiredNotice feature="import" />}
    </Form>
  )
}

/** A text has no name of its own, but most documents have a title. */
async function fileOf(text: string): Promise<File> {
  const title = /(?:^|[{,])[ \t]*"?title"?[ \t]*:[ \t]*(?:(["'])([^\n]{1,80}?)\1|([^"'\n,}]{1,80}))/m.exec(
    text,
  )
  const name = (title?.[2] ?? title?.[3])?.trim()
  return new File([await textBlob(text)], name ? `${name}.yaml` : '')
}

interface SourceFaceProps {
  icon: ReactNode
  title: string
  note: string
}

const SourceFace = ({ icon, title, note }: SourceFaceProps) => (
  <>
    {icon}
    <span>
      <strong>{title}</strong>
      <small>{note}</small>
    </span>
  </>
)

interface FileSourceProps extends SourceFaceProps {
  disabled: boolean
  onFiles: (files: File[]) => void
}

function FileSource({ disabled, onFiles, ...face }: FileSourceProps) {
  return (
    <label className="kr-import-file" data-takes-files>
      <SourceFace {...face} />
      <input
        type="file"
        multiple
        accept={importableFiles}
        disabled={disabled}
        onChange={({ target }) => {
          const files = [...(target.files ?? [])]
          // The same files can then be chosen again.
          target.value = ''
          if (files.length > 0) onFiles(files)
        }}
      />
    </label>
  )
}
