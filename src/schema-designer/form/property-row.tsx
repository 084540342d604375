/*
 * Shows one property as a row: its name in an input, its summary or the mistake in the name, its
 * type, the required switch and the buttons. One check, `mistakeIn`, decides both which message is
 * shown and whether `rename` passes a name on. A refused name stays in the input and does not
 * reach the schema. The row changes nothing itself; it reports to the callbacks, which the list
 * turns into new schemas.
 */
import { type KeyboardEvent, useId } from 'react'
import { latinKey } from '../../base/latin-key'
import { useRefusedText } from '../../documents/records/refused-texts'
import type { Schema } from '../../openapi/document'
import { IconButton } from '../../ui-kit/icon-button'
import { Copy, X } from '../../ui-kit/icons'
import { TextInput } from '../../ui-kit/text-input'
import { useHeldText } from '../../ui-kit/use-held-text'
import { useDesignerLabels } from '../labels/designer-labels'
import { inferSchemaType } from '../model/designer-type'
import { schemaSummary } from '../model/schema-summary'
import { ConfigureButton } from './configure-button'
import { useDesigner } from './designer-context'
import { SwitchField } from './fields'
import { useRefusedUndo } from './use-refused-undo'

interface PropertyRowProps {
  name: string
  schema: Schema
  required: boolean
  /**
   * Also true for the property's own name, which the caller has to except.
   */
  isTaken: (name: string) => boolean
  /**
   * Called with a trimmed name that is not empty, differs from the current one and is not taken.
   */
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
  // Answers the message, or nothing for a usable name. Spaces around a name do not count: " id "
  // typed for `id` is no mistake, and no rename either.
  const mistakeIn = (text: string) => {
    const wanted = text.trim()
    if (!wanted) return labels.propertyNameRequired
    return wanted !== name && isTaken(wanted) ? labels.propertyNameExists : undefined
  }
  // Answers whether the text is accepted. An unchanged name is accepted too, but does not call
  // `onRename`.
  function rename(typed: string) {
    // One that is only half typed may be another's.
    if (mistakeIn(typed)) return false
    if (typed.trim() !== name) props.onRename(typed.trim())
    return true
  }
  // The property's name is part of the key, so that the rows of a list do not share one refused
  // text.
  const refused = useRefusedText(`${name} name`)
  const held = useHeldText(name, rename, refused)
  const { text, isChanged, leave, takeBack } = held
  // While the text is refused, undo puts the current name back into the input, and redo can bring
  // the refused text back.
  const undoRefused = useRefusedUndo({ ...held, sound: () => name })
  // Checked against the text on the screen, so the message comes and goes while typing.
  const error = mistakeIn(text)

  // Undo of a refused text comes first, and it has then already stopped the event itself. Keys not
  // handled here go on untouched: Escape with an unchanged name, for one, still reaches whatever
  // surrounds the row.
  function onKeyDown(event: KeyboardEvent) {
    if (undoRefused(event)) return
    const isCommand = event.ctrlKey || event.metaKey
    // During composition with an input method, Enter confirms the characters and must not end the
    // typing of the name.
    if (event.key === 'Enter' && !event.nativeEvent.isComposing) leave()
    else if (event.key === 'Escape' && isChanged) takeBack()
    else if (isCommand && event.shiftKey && latinKey(event) === 'd') props.onDuplicate()
    else if (isCommand && event.key === 'Backspace') props.onRemove()
    else return
    // Without this the browser would act on the key as well, such as deleting text on
    // Ctrl+Backspace, and handlers further out would see it too.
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
          data-own-escape={isChanged || undefined}
          value={text}
          onChange={held.onChange}
          onCompositionEnd={held.onCompositionEnd}
          onBlur={leave}
          onKeyDown={onKeyDown}
        />
        <p id={lineId} role={error && 'alert'} data-error={Boolean(error)}>
          {error ?? schemaSummary(schema, labels)}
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
