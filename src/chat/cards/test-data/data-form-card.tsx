import { TextCursorInput } from 'lucide-react'
import { type FormEvent, memo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { DataField, DataValue } from '../../../scenario/model/cards/data-form-card'
import { Button } from '../../../ui-kit/button'
import type { CardProps } from '../card-actions'
import { CardFrame } from '../card-frame'
import { DataFormField } from './data-form-field'
import './data-form-card.css'

type Values = Record<string, DataValue>

/** Asks for the values that only the user knows. */
export default memo(function DataFormCard({ card, act, disabled }: CardProps<'data-form'>) {
  const { t } = useTranslation()
  const say = (key: string, values?: object) => t(`aiChat.cards.dataForm.${key}`, { ...values })
  const { fields, submitted = false } = card
  const [form, setForm] = useState(() => fresh(fields))
  // A changed plan asks for other values.
  if (form.fields !== fields) setForm(fresh(fields))
  const { values, changed } = form
  // Of what was given before, only what is typed anew is sent again: the rest may stand here no more.
  const open = fields.filter(({ name, required }) => changed.includes(name) || (required && !submitted))
  const missing = open.filter((field) => !isFilled(field, values[field.name]))
  const isSaved = submitted && open.length === 0

  function submit(event: FormEvent) {
    event.preventDefault()
    if (disabled || isSaved || missing.length > 0) return
    act(Object.fromEntries(open.map(({ name }) => [name, values[name] ?? ''])))
    setForm({ ...form, changed: [] })
  }
  return (
    <CardFrame
      icon={<TextCursorInput />}
      title={t('aiChat.scenarioFlow.formTitle')}
      status={isSaved ? 'applied' : undefined}
    >
      <p>{t('aiChat.scenarioFlow.formDescription')}</p>
      <form className="kr-data-form" noValidate onSubmit={submit}>
        {fields.map((field) => (
          <DataFormField
            key={field.name}
            field={field}
            value={values[field.name] ?? ''}
            disabled={disabled}
            onChange={(value) =>
              setForm({
                fields,
                values: { ...values, [field.name]: value },
                changed: [...new Set([...changed, field.name])],
              })
            }
          />
        ))}
        <footer>
          <p>
            {isSaved
              ? say('savedRun')
              : missing.length > 0 &&
                say('requiredLabel', { fields: missing.map(({ label }) => label).join(', ') })}
          </p>
          <Button
            type="submit"
            size="xs"
            variant="primary"
            disabled={disabled || isSaved || missing.length > 0}
          >
            {isSaved ? say('saved') : t('aiChat.scenarioFlow.formSubmit')}
          </Button>
        </footer>
      </form>
    </CardFrame>
  )
})

const fresh = (fields: DataField[]) => ({ fields, values: firstValues(fields), changed: [] as string[] })

const firstValues = (fields: readonly DataField[]): Values =>
  Object.fromEntries(fields.map((field) => [field.name, firstValue(field)]))

function firstValue({ kind, defaultValue }: DataField): DataValue {
  if (kind === 'boolean') return defaultValue === true
  if (kind === 'multiselect') return Array.isArray(defaultValue) ? defaultValue : []
  return typeof defaultValue === 'string' ? defaultValue : ''
}

function isFilled({ kind }: DataField, value: DataValue = ''): boolean {
  if (kind === 'boolean') return true
  return typeof value === 'string' ? value.trim() !== '' : Array.isArray(value) && value.length > 0
}
