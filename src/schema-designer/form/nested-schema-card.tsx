/*
 * Draws a schema that sits inside another as a card: title, optional description reduced to plain
 * text, a summary worked out from the schema, and a `ConfigureButton`. It keeps no state of its
 * own. What belongs to the nested editor passes straight through to the button, and a remove
 * button appears only where the caller hands in `remove`.
 */
import { plainMarkdown } from '../../base/plain-markdown'
import { IconButton } from '../../ui-kit/icon-button'
import { X } from '../../ui-kit/icons'
import { useDesignerLabels } from '../labels/designer-labels'
import { schemaSummary } from '../model/schema-summary'
import { ConfigureButton } from './configure-button'
import { type NestedEditor, useDesigner } from './designer-context'

interface NestedSchemaCardProps extends NestedEditor {
  title: string
  description?: string
  configureLabel: string
  /** Of the panel; else the card's own title. */
  panelTitle?: string
  remove?: { label: string; onClick: () => void }
}

/** A part of the schema in one line, with the way to its own designer. */
export function NestedSchemaCard(props: NestedSchemaCardProps) {
  // The rest pattern gathers what `NestedEditor` declares, so a field added there reaches
  // `ConfigureButton` without a change here. `label` and `title` stand after the spread in the
  // markup and win over fields of the same name.
  const { title, description, configureLabel, panelTitle = title, remove, ...editor } = props
  const labels = useDesignerLabels()
  const { disabled } = useDesigner()
  return (
    <div className="krDesignerSchemaNestedCard">
      <div className="kr-schema-card-text">
        <strong>{title}</strong>
        {description && <p>{plainMarkdown(description)}</p>}
        <p>{schemaSummary(editor.schema, labels)}</p>
      </div>
      <ConfigureButton {...editor} label={configureLabel} title={panelTitle} />
      {remove && (
        <IconButton
          className="krDesignerSchemaIconButton"
          icon={<X />}
          label={remove.label}
          disabled={disabled}
          onClick={remove.onClick}
        />
      )}
    </div>
  )
}
