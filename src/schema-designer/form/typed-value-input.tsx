/*
 * Picks the control for a value by its type: a select with true, false and unset for booleans, a
 * text field for the rest. Both show a value as text and parse the text back by type, so
 * `onChange` receives values and not raw text. The helpers for the keyboard and the error message
 * are exported because the number fields and value lists need the same rules.
 */
import { Select } from '../../ui-kit/select'
import { type SchemaEditorLabels, useDesignerLabels } from '../labels/designer-labels'
import type { DesignerType } from '../model/designer-type'
import { isValidValueText, parseValueText, valueToText } from '../model/value-text'
import { useDesigner } from './designer-context'
import { DraftField } from './draft-field'

interface TypedValueInputProps {
  label: string
  value: unknown
  type: DesignerType
  placeholder?: string
  /** Nothing where the field was emptied. */
  onChange: (value: unknown) => void
}

/** An input for a value of the schema's type. What is no such value stays on the screen and is not reported. */
export function TypedValueInput({ label, value, type, placeholder, onChange }: TypedValueInputProps) {
  const labels = useDesignerLabels()
  const { disabled } = useDesigner()
  // Arrays, objects and `any` get the long form of the field, as their JSON may take several
  // lines.
  if (type !== 'boolean') {
    return (
      <DraftField
        label={label}
        value={value}
        parse={(text) => parseValueText(text, type)}
        errorOf={(text) => valueTextError(type, text, labels)}
        onChange={onChange}
        isLong={type === 'array' || type === 'object' || type === 'any'}
        placeholder={placeholder}
        inputMode={inputModeOf(type)}
      />
    )
  }
  // The select offers fixed texts only, so this branch needs no error message. A stored `true`
  // turns into the text "true" to match its option, and the chosen text is parsed again on the way
  // back.
  return (
    <div className="kr-schema-field">
      <span>{label}</span>
      <Select
        ariaLabel={label}
        size="xs"
        fluid
        disabled={disabled}
        value={valueToText(value)}
        onValueChange={(text) => onChange(parseValueText(text, type))}
        placeholder={labels.unset}
        options={[
          { value: '', label: labels.unset },
          { value: 'true', label: labels.true },
          { value: 'false', label: labels.false },
        ]}
      />
    </div>
  )
}

/**
 * Only a hint for on-screen keyboards: it does not keep other characters out, which is left to the
 * check of the text. Types that are no numbers keep the default keyboard.
 */
export const inputModeOf = (type: DesignerType) =>
  type === 'integer' || type === 'number' ? 'decimal' : undefined

/**
 * Names the label that explains what a type accepts. A type without an entry, such as `any`, never
 * gets a message.
 */
const advice: Partial<Record<DesignerType, keyof SchemaEditorLabels>> = {
  boolean: 'validTrueFalse',
  integer: 'validInteger',
  number: 'validNumber',
  null: 'validUseNull',
  array: 'validJson',
  object: 'validJson',
}

/**
 * Answers the message for a text that does not fit the type, and nothing where it fits or the type
 * has no advice. A misfit for `integer` yields `labels.validInteger`.
 */
export function valueTextError(
  type: DesignerType,
  text: string,
  labels: SchemaEditorLabels,
): string | undefined {
  const key = advice[type]
  return key && !isValidValueText(text, type) ? labels[key] : undefined
}
