import { type KeyboardEvent, type RefCallback, useState } from 'react'
import { useTranslation } from 'react-i18next'
import './editable-title.css'
import { useHeldText } from './use-held-text'

export interface EditableTitleProps {
  value: string
  onChange: (value: string) => void
  label?: string
}

/** A title that becomes a field when it is clicked. */
export function EditableTitle({ value, onChange, label }: EditableTitleProps) {
  const { t } = useTranslation()
  const [editing, setEditing] = useState(false)
  if (editing) {
    return (
      <TitleField
        className="kr-editable-title"
        value={value}
        onChange={onChange}
        label={label ?? t('editableTitle.documentDisplayName')}
        onClose={() => setEditing(false)}
      />
    )
  }
  return (
    <button
      type="button"
      className="kr-editable-title"
      title={label ?? t('editableTitle.renameDisplayName')}
      onClick={() => setEditing(true)}
    >
      {value}
    </button>
  )
}

interface TitleFieldProps extends Required<EditableTitleProps> {
  className?: string
  /** Leads the user into the field when it appears. */
  ref?: RefCallback<HTMLInputElement>
  onClose: () => void
}

const selectAll = (field: HTMLInputElement | null) => {
  field?.focus()
  field?.select()
}

/** A field for a name, as long as somebody writes in it. Escape takes back what was typed; there is no empty name. */
export function TitleField({ value, onChange, onClose, label, ref = selectAll, className }: TitleFieldProps) {
  const { text, leave, takeBack, ...typing } = useHeldText(value, (typed) => {
    const name = typed.trim()
    if (name && name !== value) onChange(name)
    return name !== ''
  })
  const handleKeyDown = (event: KeyboardEvent<HTMLInputElement>) => {
    // What lies around the field has a use for single keys, too.
    if (!event.ctrlKey && !event.metaKey) event.stopPropagation()
    // The keys that end a composition belong to the input method.
    if (event.nativeEvent.isComposing || (event.key !== 'Enter' && event.key !== 'Escape')) return
    if (event.key === 'Escape') takeBack()
    else leave()
    onClose()
  }
  return (
    <input
      className={className}
      aria-label={label}
      value={text}
      maxLength={120}
      autoComplete="off"
      ref={ref}
      onChange={typing.onChange}
      onCompositionEnd={typing.onCompositionEnd}
      onBlur={() => {
        leave()
        onClose()
      }}
      onKeyDown={handleKeyDown}
    />
  )
}
