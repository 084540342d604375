/*
 * Asks for the fields of a card in a form and hands the answers to act, by field name. Typed
 * values go into a form kept for the document and card, except secrets, which stay in component
 * state; the two are merged for showing and sending. The fields, the names changed and whether the
 * card was submitted decide which fields are open, and the open ones without a value are missing.
 * The button, the footer and submit all go by that.
 */
import { type FormEvent, memo, useContext, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { useKeptForm } from '../../../documents/records/use-kept-form'
import type { DataField, DataValue } from '../../../scenario/model/cards/data-form-card'
import { Button } from '../../../ui-kit/button'
import { TextCursorInput } from '../../../ui-kit/icons'
import { ChatContext } from '../../column/chat-context'
import type { CardProps } from '../card-actions'
import { CardFrame } from '../card-frame'
import { DataFormField } from './data-form-field'
import './data-form-card.css'

type Values = Record<string, DataValue>

/** Asks for the values that only the user knows. */
export default memo(function DataFormCard(props: CardProps<'data-form'>) {
  // A changed plan asks for other values.
  return <DataForm key={JSON.stringify(props.card.fields)} {...props} />
})

function DataForm({ card, act, disabled }: CardProps<'data-form'>) {
  const { t } = useTranslation()
  const say = (key: string, values?: object) => t(`aiChat.cards.dataForm.${key}`, { ...values })
  const { cardId, fields, submitted = false } = card
  const documentId = useContext(ChatContext)?.documentId ?? ''
  // The state before anything is typed: a first value for each field and no changed names.
  const untouched = { values: firstValues(fields), changed: [] as string[] }
  const kept = useKeptForm(documentId, `card ${cardId}`, untouched, fields)
  /** Never written: after a restart they are typed again. */
  const [secrets, setSecrets] = useState<Values>({})
  // Secrets come last, so a typed one covers the first value that the kept form holds under the
  // same name.
  const values = { ...kept.value.values, ...secrets }
  // The kept form may still name a secret as changed after its text went with the component.
  // Without this check the field would be open again and ask for it.
  const isThere = ({ name, kind }: DataField) => kind !== 'secret' || Object.hasOwn(secrets, name)
  const changed = fields.filter((field) => kept.value.changed.includes(field.name) && isThere(field))
  // Of what was given before, only what is typed anew is sent again: the rest may stand here no more.
  const open = fields.filter((field) => changed.includes(field) || (field.required && !submitted))
  const missing = open.filter((field) => !isFilled(field, values[field.name]))
  // A submitted card is saved until a field is typed into: then that field is open and can be sent
  // alone.
  const isSaved = submitted && open.length === 0

  // The conditions of the button are checked again, because a submit event can reach the form
  // without a click on it.
  function submit(event: FormEvent) {
    event.preventDefault()
    if (disabled || isSaved || missing.length > 0) return
    act(Object.fromEntries(open.map(({ name }) => [name, values[name] ?? ''])))
    // What was just sent no longer counts as typed anew, or it would be open again on the
    // submitted card.
    kept.change({ ...kept.value, changed: [] })
    kept.forget()
  }
  function type({ name, kind }: DataField, value: DataValue) {
    // Of a secret just the name goes into the kept form, so that the field counts as changed; the
    // text goes to component state. The set keeps a name once, however often the field is typed
    // into.
    const isSecret = kind === 'secret'
    if (isSecret) setSecrets({ ...secrets, [name]: value })
    kept.change({
      values: isSecret ? kept.value.values : { ...kept.value.values, [name]: value },
      changed: [...new Set([...kept.value.changed, name])],
    })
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
            onChange={(value) => type(field, value)}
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
}

const firstValues = (fields: readonly DataField[]): Values =>
  Object.fromEntries(fields.map((field) => [field.name, firstValue(field)]))

/**
 * A default of the wrong type is dropped for the empty value of the kind: the text 'true' gives
 * false for a boolean, and a single string gives an empty list for a multiselect.
 */
function firstValue({ kind, defaultValue }: DataField): DataValue {
  if (kind === 'boolean') return defaultValue === true
  if (kind === 'multiselect') return Array.isArray(defaultValue) ? defaultValue : []
  return typeof defaultValue === 'string' ? defaultValue : ''
}

/**
 * A switch that is off is an answer too, so a boolean is never missing. Text of nothing but spaces
 * is, and so is an empty list.
 */
function isFilled({ kind }: DataField, value: DataValue = ''): boolean {
  if (kind === 'boolean') return true
  return typeof value === 'string' ? value.trim() !== '' : Array.isArray(value) && value.length > 0
}
