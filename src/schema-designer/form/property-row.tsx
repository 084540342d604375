import { Copy, X } from 'lucide-react'
import { type KeyboardEvent, useId, useState } from 'react'
import { latinKey } from '../../base/latin-key'
import type { Schema } from '../../openapi/document'
import { IconButton } from '../../ui-kit/icon-button'
import { TextInput } from '../../ui-kit/text-input'
import { useDesignerLabels } from '../labels/designer-labels'
import { inferSchemaType } from '../model/designer-type'
import { schemaSummary } from '../model/schema-summary'
import { ConfigureButton } from './configure-button'
import { useDesigner } from './designer-context'
import { SwitchField } from './fields'

interface PropertyRowProps {
  name: string
  schema: Schema
  required: boolean
  isTaken: (name: string) => boolean
  onRename: (name: string) => void
  onRequired: (required: boolean) => void
  onChange: (schema: Schema) => void
  onDuplicate: () => void
  onRemove: () => void
}

export function PropertyRow(props: PropertyRowProps) {
  const { name, schema, required, isTaken } = props
  const labels = useDesignerLabels()
  const { disabled } = useDesigner()
  const lineId = useId()
  const [draft, setDraft] = useState({ name, text: name })
  if (draft.name !== name) setDraft({ name, text: name })
  const wanted = draft.text.trim()
  let error = wanted ? undefined : labels.propertyNameRequired
  if (wanted !== name && isTaken(wanted)) error = labels.propertyNameExists
  const isEdited = draft.text !== name

  const commit = () => {
    if (error) return
    setDraft({ name, text: name })
    if (wanted !== name) props.onRename(wanted)
  }

  function onKeyDown(event: KeyboardEvent) {
    const isCommand = event.ctrlKey || event.metaKey
    if (event.key === 'Enter' && !event.nativeEvent.isComposing) commit()
    else if (event.key === 'Escape' && isEdited) setDraft({ name, text: name })
    else if (isCommand && event.shiftKey && latinKey(event) === 'd') props.onDuplicate()
    else if (isCommand && event.key === 'Backspace') props.onRemove()
    else return
    event.preventDefault()
    event.stopPropagation()
  }

  return (
    <div className="krDesignerSchemaNestedCard schemaPropertyRow">
      <div className="kr-schema-card-text">
        <TextInput
          size="xs"
          className="kr-schema-code"
          aria-label={labels.property}
          aria-invalid={Boolean(error)}
          aria-describedby={lineId}
          placeholder={labels.propertyNamePlaceholder}
          autoComplete="off"
          disabled={disabled}
          data-own-escape={isEdited || undefined}
          value={draft.text}
          onChange={({ target }) => setDraft({ name, text: target.value })}
          onBlur={commit}
          onKeyDown={onKeyDown}
        />
        <p id={lineId} role={error && 'alert'} data-error={Boolean(error)}>
          {error ?? schemaSummary(schema)}
        </p>
      </div>
      <div className="kr-schema-property-kind">
        <span>{inferSchemaType(schema)}</span>
        <SwitchField label={labels.required} checked={required} onChange={props.onRequired} />
      </div>
      <ConfigureButton
        label={labels.configureProperty}
        title={name}
        schema={schema}
        path={[name]}
        onChange={props.onChange}
      />
      <IconButton
        className="krDesignerSchemaIconButton"
        icon={<Copy />}
        label={labels.duplicateProperty}
        disabled={disabled}
        onClick={props.onDuplicate}
      />
      <IconButton
        className="krDesignerSchemaIconButton"
        icon={<X />}
        label={labels.removeProperty}
        disabled={disabled}
        onClick={props.onRemove}
      />
    </div>
  )
}
