import { Plus, Trash2 } from 'lucide-react'
import { useRef } from 'react'
import { useTranslation } from 'react-i18next'
import { newId } from '../../base/id'
import { Button } from '../../ui-kit/button'
import { Checkbox } from '../../ui-kit/checkbox'
import { IconButton } from '../../ui-kit/icon-button'
import { NativeSelect } from '../../ui-kit/native-select'
import { Notice } from '../../ui-kit/notice'
import { ChosenFormFiles } from '../chosen-form-files'
import { type FormFieldRow, parseFormRows } from '../model/form-rows'
import { useServerVariables } from '../use-server-variables'
import { VariableTextEditor } from '../variable-text/variable-text-editor'
import './form-body.css'
import { FormFileCell } from './form-file-cell'

export interface FormBodyProps {
  /** The JSON text of the rows. */
  value: string
  type: string
  onChange: (text: string) => void
  readOnly?: boolean
  serverId?: string
}

function readRows(text: string): FormFieldRow[] | undefined {
  try {
    return parseFormRows(text)
  } catch {
    return undefined
  }
}

/** The fields of a form, some of which may be files. */
export function FormBody({ value, type, onChange, readOnly = false, serverId }: FormBodyProps) {
  const { t } = useTranslation()
  const variables = useServerVariables(serverId)
  const rows = readRows(value)
  /** Two changes may come before the first of them is drawn. */
  const latest = useRef(rows)
  latest.current = rows
  const added = useRef('')
  if (!rows) return <Notice variant="danger">{t('request.form.invalid')}</Notice>

  function replace(next: FormFieldRow[]) {
    latest.current = next
    onChange(JSON.stringify(next))
  }
  /** Whoever fills in a field means to send it. */
  const update = (id: string, change: Partial<FormFieldRow>) =>
    replace(
      latest.current!.map((row) =>
        row.id === id ? { ...row, ...(!row.value && change.value && { enabled: true }), ...change } : row,
      ),
    )
  const canHoldFiles = type === 'multipart/form-data'
  const field = { minHeight: 28, variables, readOnly }

  return (
    <div className="kr-form-body">
      <table aria-label={t('request.form.fields')}>
        <thead>
          <tr>
            <th>
              <span className="kr-visually-hidden">{t('request.form.enabled')}</span>
            </th>
            <th>{t('request.form.name')}</th>
            <th>{t('common.type')}</th>
            <th>{t('common.value')}</th>
            <th />
          </tr>
        </thead>
        <tbody>
          {rows.map((row, place) => {
            const n = place + 1
            const isFile = canHoldFiles && row.file === true
            return (
              <tr key={row.id} data-off={!row.enabled || undefined}>
                <td>
                  <Checkbox
                    aria-label={`${t('request.form.enabled')} ${n}`}
                    checked={row.enabled}
                    disabled={readOnly}
                    onChange={(event) => update(row.id, { enabled: event.target.checked })}
                  />
                </td>
                <td>
                  <VariableTextEditor
                    {...field}
                    autoFocus={row.id === added.current}
                    value={row.key}
                    placeholder={t('request.form.name')}
                    ariaLabel={`${t('request.form.name')} ${n}`}
                    onChange={(key) => update(row.id, { key })}
                  />
                </td>
                <td>
                  <NativeSelect
                    fluid
                    size="xs"
                    aria-label={`${t('common.type')} ${n}`}
                    value={isFile ? 'file' : 'text'}
                    disabled={readOnly || !canHoldFiles}
                    onChange={(event) => {
                      ChosenFormFiles.delete(row.id)
                      const file = event.target.value === 'file'
                      update(row.id, { file, value: '', fileName: undefined, files: undefined })
                    }}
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
                    label={`${t('request.form.remove')} ${n}`}
                    disabled={readOnly}
                    onClick={() => {
                      ChosenFormFiles.delete(row.id)
                      replace(latest.current!.filter(({ id }) => id !== row.id))
                    }}
                  />
                </td>
              </tr>
            )
          })}
        </tbody>
      </table>
      <Button
        size="xs"
        variant="ghost"
        leadingIcon={<Plus />}
        disabled={readOnly}
        onClick={() => {
          added.current = newId()
          replace([...latest.current!, { id: added.current, key: '', value: '', enabled: true }])
        }}
      >
        {t('debug.formAdd')}
      </Button>
    </div>
  )
}
