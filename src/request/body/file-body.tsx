import { useRef } from 'react'
import { useTranslation } from 'react-i18next'
import { errorText } from '../../base/error-text'
import { newId } from '../../base/id'
import { showErrorToast } from '../../ui-kit/app-toaster'
import { Button } from '../../ui-kit/button'
import { IconButton } from '../../ui-kit/icon-button'
import { X } from '../../ui-kit/icons'
import { ChosenFormFiles, pathOfChosen } from '../chosen-form-files'
import type { BodyFile } from '../model/body-formats'

export interface FileBodyProps {
  file: BodyFile | undefined
  readOnly: boolean
  onChange: (file: BodyFile | undefined) => void
}

/** A body that nobody types: the file that goes out as it is. */
export function FileBody({ file, readOnly, onChange }: FileBodyProps) {
  const { t } = useTranslation()
  const input = useRef<HTMLInputElement>(null)
  /** A large file may take so long that its user has chosen another one meanwhile. */
  const wanted = useRef<string>(undefined)

  async function choose(chosen: File) {
    const id = newId()
    wanted.current = id
    ChosenFormFiles.set(id, [chosen])
    const path = await pathOfChosen(chosen)
    if (wanted.current === id) onChange({ id, name: chosen.name, path })
  }
  return (
    <div className="kr-file-body">
      <input
        ref={input}
        type="file"
        hidden
        aria-label={t('request.form.chooseFile')}
        onChange={({ target }) => {
          if (target.files?.[0]) choose(target.files[0]).catch((error) => showErrorToast(errorText(error)))
          // The same file can be chosen again.
          target.value = ''
        }}
      />
      <Button size="xs" disabled={readOnly} onClick={() => input.current!.click()}>
        {t('request.form.chooseFile')}
      </Button>
      <span title={file?.path || file?.name}>{file ? file.name : t('request.form.noFile')}</span>
      {file && (
        <IconButton
          icon={<X />}
          label={t('debug.schemaEditor.removeItem', { name: file.name })}
          disabled={readOnly}
          onClick={() => {
            wanted.current = undefined
            onChange(undefined)
          }}
        />
      )}
    </div>
  )
}
