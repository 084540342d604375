/*
 * Draws one field with the control that fits its kind and passes each change on, while the value
 * itself stays with the parent. A value can be a boolean, a string or a list of strings; each
 * control reads the shape it needs and shows an empty one otherwise. The controls stand in a table
 * of functions by kind, so just the one that is called gets built.
 */
import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import { SecretInput } from '../../../request/auth-panel/secret-input'
import type { DataField, DataValue } from '../../../scenario/model/cards/data-form-card'
import { Check } from '../../../ui-kit/icons'
import { Select } from '../../../ui-kit/select'
import { Switch } from '../../../ui-kit/switch'
import { TextArea } from '../../../ui-kit/text-area'
import { TextInput } from '../../../ui-kit/text-input'

interface DataFormFieldProps {
  field: DataField
  value: DataValue
  disabled: boolean
  onChange: (value: DataValue) => void
}

export function DataFormField({ field, value, disabled, onChange }: DataFormFieldProps) {
  const { t } = useTranslation()
  const { label, kind, required, placeholder, usedAt, options = [] } = field
  const say = (key: string) => t(`aiChat.cards.dataForm.${key}`)
  const text = typeof value === 'string' ? value : ''
  const chosen = Array.isArray(value) ? value : []
  // The visible label is a plain span that isn't tied to the control, so the name for screen
  // readers is given here.
  const common = { 'aria-label': label, 'aria-required': required, placeholder, disabled, value: text }

  // The record type demands an entry for each kind at compile time. A kind that is unknown at run
  // time draws the label without a control.
  const controls: Record<DataField['kind'], () => ReactNode> = {
    boolean: () => (
      <Switch size="xs" label={label} checked={value === true} disabled={disabled} onChange={onChange} />
    ),
    select: () => (
      <Select
        fluid
        size="xs"
        {...{ options, disabled, ariaLabel: label, value: text, onValueChange: onChange }}
        placeholder={placeholder || say('selectPlaceholder')}
      />
    ),
    multiselect: () => (
      <fieldset className="kr-card-options" aria-label={label}>
        {options.map((option) => {
          const isChosen = chosen.includes(option.value)
          // A click hands over a new list and leaves the old one alone. With red and green chosen,
          // red gives green alone, and blue gives red, green, blue: the order is that of the
          // clicks, not of the options.
          const others = chosen.filter((other) => other !== option.value)
          return (
            <button
              key={option.value}
              type="button"
              disabled={disabled}
              aria-pressed={isChosen}
              data-active={isChosen || undefined}
              onClick={() => onChange(isChosen ? others : [...chosen, option.value])}
            >
              {isChosen && <Check aria-hidden="true" />}
              {option.label}
            </button>
          )
        })}
      </fieldset>
    ),
    textarea: () => (
      <TextArea {...common} size="xs" rows={3} onChange={({ target }) => onChange(target.value)} />
    ),
    text: () => (
      <TextInput {...common} size="xs" autoComplete="off" onChange={({ target }) => onChange(target.value)} />
    ),
    // The value stays text. Any step lets fractions such as 4.5 pass, and for an entry that isn't
    // a number the browser reports an empty text.
    number: () => (
      <TextInput
        {...common}
        size="xs"
        type="number"
        step="any"
        autoComplete="off"
        onChange={({ target }) => onChange(target.value)}
      />
    ),
    // This input hands over the text itself instead of an event, and is locked by being read-only.
    secret: () => (
      <SecretInput
        {...{ value: text, onChange, ariaLabel: label, readOnly: disabled }}
        placeholder={placeholder || say('enterValue')}
        toggle={{ show: say('revealValue'), hide: say('hideValue') }}
      />
    ),
  }
  return (
    <div data-kind={kind}>
      <span>
        {label}
        {required && <em aria-hidden="true">*</em>}
      </span>
      {controls[kind]?.()}
      {usedAt && <small>{t('aiChat.scenarioFlow.formUsedAt', usedAt)}</small>}
    </div>
  )
}
