import { memo, useContext } from 'react'
import { useTranslation } from 'react-i18next'
import { Checkbox } from '../../ui-kit/checkbox'
import { IconButton } from '../../ui-kit/icon-button'
import { Trash2 } from '../../ui-kit/icons'
import { NativeSelect } from '../../ui-kit/native-select'
import { stepByArrow } from '../../ui-kit/step-by-arrow'
import { ChosenFormFiles } from '../chosen-form-files'
import type { EditorVariable } from '../model/editor-variables'
import { asFileRow, type FormFieldRow } from '../model/form-rows'
import { SubmitRequest } from '../submit-request'
import { VariableTextEditor } from '../variable-text/variable-text-editor'
import { FormFileCell } from './form-file-cell'

export interface FormFieldRowViewProps {
  row: FormFieldRow
  /** Its place in the form, from 1. */
  number: number
  canHoldFiles: boolean
  readOnly: boolean
  autoFocus: boolean
  variables: readonly EditorVariable[]
  update: (id: string, change: Partial<FormFieldRow>) => void
  remove: (id: string) => void
}

/** Forms can be long: a key typed into one field must not draw all the others. */
export const FormFieldRowView = memo(function FormFieldRowView({
  row,
  number: n,
  canHoldFiles,
  readOnly,
  autoFocus,
  variables,
  update,
  remove,
}: FormFieldRowViewProps) {
  const { t } = useTranslation()
  const isFile = canHoldFiles && row.file === true
  const send = useContext(SubmitRequest)
  const field = { minHeight: 28, variables, readOnly, submitOnEnter: send !== undefined, onSubmit: send }
  return (
    <tr onKeyDownCapture={stepByArrow} data-off={!row.enabled || undefined}>
      <td>
        <Checkbox
          tabIndex={-1}
          aria-label={`${t('request.form.enabled')} ${n}`}
          checked={row.enabled}
          disabled={readOnly}
          onChange={(event) => update(row.id, { enabled: event.target.checked })}
        />
      </td>
      <td>
        <VariableTextEditor
          {...field}
          autoFocus={autoFocus}
          value={row.key}
          placeholder={t('request.form.name')}
          ariaLabel={`${t('request.form.name')} ${n}`}
          isTabStop={!row.key}
          onChange={(key) => update(row.id, { key })}
        />
      </td>
      <td>
        <NativeSelect
          fluid
          size="xs"
          tabIndex={-1}
          aria-label={`${t('request.form.kind')} ${n}`}
          value={isFile ? 'file' : 'text'}
          disabled={readOnly || !canHoldFiles}
          onChange={({ target }) => update(row.id, asFileRow(row, target.value === 'file'))}
        >
          <option value="text">{t('request.form.text')}</option>
          <option value="file">{t('request.form.file')}</option>
        </NativeSelect>
      </td>
      <td>
        {isFile ? (
          <FormFileCell row={row} number={n} readOnly={readOnly} update={update} />
        ) : (
          <VariableTextEditor
            {...field}
            allowLineBreaks
            expansionMode="overlay"
            value={row.value}
            placeholder={t('common.value')}
            ariaLabel={`${t('common.value')} ${n}`}
            onChange={(text) => update(row.id, { value: text })}
          />
        )}
      </td>
      <td>
        <IconButton
          icon={<Trash2 />}
          tabIndex={-1}
          label={`${t('request.form.remove')} ${n}`}
          disabled={readOnly}
          onClick={() => {
            ChosenFormFiles.delete(row.id)
            remove(row.id)
          }}
        />
      </td>
    </tr>
  )
})
