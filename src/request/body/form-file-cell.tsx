/*
 * Shows the files of one form field by name, with a button that chooses files and one beside each
 * name that removes it. What is drawn comes from the row, while the File objects are kept in
 * ChosenFormFiles under the row's id; setFiles writes both, so that a place in one list means the
 * same file in the other. A choice replaces the earlier files, and reaches the row only once the
 * path of each file is known.
 */
import { useRef } from 'react'
import { useTranslation } from 'react-i18next'
import { errorText } from '../../base/error-text'
import { showErrorToast } from '../../ui-kit/app-toaster'
import { Button } from '../../ui-kit/button'
import { IconButton } from '../../ui-kit/icon-button'
import { X } from '../../ui-kit/icons'
import { ChosenFormFiles, pathOfChosen } from '../chosen-form-files'
import type { FormFieldRow } from '../model/form-rows'

export interface FormFileCellProps {
  row: FormFieldRow
  /** Its place in the form, from 1. */
  number: number
  readOnly: boolean
  update: (id: string, change: Partial<FormFieldRow>) => void
}

type FileEntry = NonNullable<FormFieldRow['files']>[number]

function filesOf({ files, fileName, value }: FormFieldRow): FileEntry[] {
  if (files) return files
  // A row without a list but with a name or path counts as one file. A value of "/tmp/a.png"
  // without a file name is shown under that whole path.
  return fileName || value ? [{ name: fileName || value, path: value }] : []
}

/** The files that a field of a form sends. */
export function FormFileCell({ row, number: n, readOnly, update }: FormFileCellProps) {
  const { t } = useTranslation()
  const input = useRef<HTMLInputElement>(null)
  /** Large ones may take so long that their user has chosen others meanwhile. */
  const wanted = useRef<readonly File[]>(undefined)
  const files = filesOf(row)

  const setFiles = (next: FileEntry[], chosen: readonly File[]) => {
    if (chosen.length > 0) ChosenFormFiles.set(row.id, chosen)
    else ChosenFormFiles.delete(row.id)
    // The single-file fields follow the first entry; with none left, the name becomes undefined.
    update(row.id, { files: next, value: next[0]?.path ?? '', fileName: next[0]?.name })
  }
  async function add(chosen: File[]) {
    if (chosen.length === 0) return
    wanted.current = chosen
    const entries = await Promise.all(
      chosen.map(async (file) => ({ name: file.name, path: await pathOfChosen(file) })),
    )
    // Compares the arrays by identity: a later choice or a removal has changed wanted.current by
    // now, and this late result is dropped instead of overwriting it.
    if (wanted.current === chosen) setFiles(entries, chosen)
  }

  return (
    <span className="kr-form-files" data-takes-files>
      <input
        ref={input}
        type="file"
        multiple
        hidden
        aria-label={`${t('request.form.chooseFile')} ${n}`}
        onChange={({ target }) => {
          // The spread copies the files before the reset below empties the input's list.
          add([...target.files!]).catch((error) => showErrorToast(errorText(error)))
          // The same file can be chosen again.
          target.value = ''
        }}
      />
      <Button size="xs" disabled={readOnly} onClick={() => input.current!.click()}>
        {t('request.form.chooseFile')}
      </Button>
      {files.length === 0 && <span>{t('request.form.noFile')}</span>}
      {files.map((file, place) => (
        <span key={place} className="kr-form-file" title={file.path || file.name}>
          <span>{file.name}</span>
          <IconButton
            icon={<X />}
            label={`${t('request.form.remove')}: ${file.name}`}
            disabled={readOnly}
            onClick={() => {
              wanted.current = undefined
              // Where no File objects are kept for the row, the fallback stays empty and setFiles
              // deletes the key.
              setFiles(files.toSpliced(place, 1), (ChosenFormFiles.get(row.id) ?? []).toSpliced(place, 1))
            }}
          />
        </span>
      ))}
    </span>
  )
}
