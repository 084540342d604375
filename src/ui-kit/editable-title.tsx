import { type KeyboardEvent, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import './editable-title.css'

export interface EditableTitleProps {
  value: string
  onChange: (value: string) => void
  label?: string
}

const selectAll = (field: HTMLInputElement | null) => {
  field?.focus()
  field?.select()
}

/** A title that becomes a field when it is clicked. */
export function EditableTitle({ value, onChange, label }: EditableTitleProps) {
  const { t } = useTranslation()
  const [editing, setEditing] = useState(false)
  const abandoned = useRef(false)

  if (!editing) {
    return (
      <button
        type="button"
        className="kr-editable-title"
        title={label ?? t('editableTitle.renameDisplayName')}
        onClick={() => {
          abandoned.current = false
          setEditing(true)
        }}
      >
        {value}
      </button>
    )
  }

  const finish = (text: string) => {
    setEditing(false)
    if (!abandoned.current && text.trim()) onChange(text.trim())
  }
  const handleKeyDown = (event: KeyboardEvent<HTMLInputElement>) => {
    // The keys that end a composition belong to the input method.
    if (event.nativeEvent.isComposing || (event.key !== 'Enter' && event.key !== 'Escape')) return
    event.stopPropagation()
    abandoned.current = event.key === 'Escape'
    event.currentTarget.blur()
  }
  return (
    <input
      className="kr-editable-title"
      aria-label={label ?? t('editableTitle.documentDisplayName')}
      defaultValue={value}
      maxLength={120}
      ref={selectAll}
      onBlur={(event) => finish(event.currentTarget.value)}
      onKeyDown={handleKeyDown}
    />
  )
}
