import { useRef } from 'react'
import { useTranslation } from 'react-i18next'
import { newId } from '../../base/id'
import { Button } from '../../ui-kit/button'
import { Plus } from '../../ui-kit/icons'
import { Notice } from '../../ui-kit/notice'
import { useSteadyCallbacks } from '../../ui-kit/use-steady-callbacks'
import { type FormFieldRow, parseFormRows } from '../model/form-rows'
import { useServerVariables } from '../use-server-variables'
import './form-body.css'
import { FormFieldRowView } from './form-field-row'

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

/** A browser tells no path of a file. */
const isEmpty = ({ value, files }: Partial<FormFieldRow>) => !value && !files?.length

/** The fields of a form, some of which may be files. */
export function FormBody({ value, type, onChange, readOnly = false, serverId }: FormBodyProps) {
  const { t } = useTranslation()
  const variables = useServerVariables(serverId)
  /** Two changes may come before the first of them is drawn. What was read once stays the same rows. */
  const latest = useRef<{ text: string; rows?: FormFieldRow[] }>(null)
  if (latest.current?.text !== value) latest.current = { text: value, rows: readRows(value) }
  const { rows } = latest.current
  const added = useRef('')

  function change(edit: (rows: FormFieldRow[]) => FormFieldRow[]) {
    const next = edit(latest.current!.rows!)
    latest.current = { text: JSON.stringify(next), rows: next }
    onChange(latest.current.text)
  }
  const actions = useSteadyCallbacks({
    /** Whoever fills in a field means to send it. */
    update: (id: string, next: Partial<FormFieldRow>) =>
      change((all) =>
        all.map((row) =>
          row.id === id ? { ...row, ...(isEmpty(row) && !isEmpty(next) && { enabled: true }), ...next } : row,
        ),
      ),
    remove: (id: string) => change((all) => all.filter((row) => row.id !== id)),
  })
  if (!rows) return <Notice variant="danger">{t('request.form.invalid')}</Notice>

  return (
    <div className="kr-form-body">
      <table aria-label={t('request.form.fields')}>
        <thead>
          <tr>
            <th>
              <span className="kr-visually-hidden">{t('request.form.enabled')}</span>
            </th>
            <th>{t('request.form.name')}</th>
            <th>{t('request.form.kind')}</th>
            <th>{t('common.value')}</th>
            <th />
          </tr>
        </thead>
        <tbody>
          {rows.map((row, place) => (
            <FormFieldRowView
              {...actions}
              key={row.id}
              row={row}
              number={place + 1}
              canHoldFiles={type === 'multipart/form-data'}
              readOnly={readOnly}
              autoFocus={row.id === added.current}
              variables={variables}
            />
          ))}
        </tbody>
      </table>
      <Button
        size="xs"
        variant="ghost"
        leadingIcon={<Plus />}
        disabled={readOnly}
        onClick={() => {
          added.current = newId()
          change((all) => [...all, { id: added.current, key: '', value: '', enabled: true }])
        }}
      >
        {t('debug.formAdd')}
      </Button>
    </div>
  )
}
