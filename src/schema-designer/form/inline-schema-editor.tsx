/*
 * Draws the designer for a schema that its owner holds: the schema comes in as a prop, and changes
 * go out through callbacks for the owner to pass back in. An object gets the form, while `true` or
 * `false` gets a small panel. A reference that had to be wrapped for the document's dialect is
 * unwrapped for the form and wrapped again on the way out. Sections deeper down reach the
 * document, the dialect and the disabled state through a context, which also lets them open an
 * editor inside this one.
 */
import { isRecord } from '../../base/record'
import { RefusedTexts } from '../../documents/records/refused-texts'
import type { Schema } from '../../openapi/document'
import { Button } from '../../ui-kit/button'
import {
  type SchemaEditorLabels,
  SchemaEditorLabelsProvider,
  useDesignerLabels,
} from '../labels/designer-labels'
import { aroundReference, asReference } from '../model/around-reference'
import { dialectOf } from '../model/dialect'
import { pathId } from '../model/expanded-ids'
import { type Patch, patched } from '../model/paths'
import { DesignerContext, type DesignerSurroundings } from './designer-context'
import { SwitchField } from './fields'
import { InlineSchemaForm, type InlineSchemaFormProps } from './inline-schema-form'
import { SchemaPreview } from './schema-preview'
import './designer.css'

export interface InlineSchemaEditorProps extends InlineSchemaFormProps {
  schema?: Schema
  /** The same as `schema`, and preferred to it. */
  value?: Schema
  /** The document that references point into. */
  fullSchema?: unknown
  /** The whole schema after each change. */
  onChange?: (schema: Schema) => void
  /** Each change alone. */
  update?: (patch: Patch) => void
  onExampleChange?: (value: unknown) => void
  onDefaultChange?: (value: unknown) => void
  disabled?: boolean
  /** In a popover: without a field name and without the generated schema beside it. */
  nested?: boolean
  /**
   * Where this schema stands. Refused texts are kept under it, so two editors of one document need
   * different paths.
   */
  path?: readonly string[]
  showLiveJson?: boolean
  /** Replaces the whole set from above. */
  labels?: SchemaEditorLabels
}

/** The classes of the designer's containers, for owners that build a frame to match. */
export const inlineSchemaEditorClassNames = {
  root: 'InlineSchemaEditor_root',
  shell: 'InlineSchemaEditor_shell',
  editorPane: 'InlineSchemaEditor_editorPane',
  previewPane: 'InlineSchemaEditor_previewPane',
  reference: 'InlineSchemaEditor_reference',
  tabsList: 'InlineSchemaEditor_tabsList',
}

/** A form for one JSON Schema. Its owner holds the schema and learns of every change. */
export function InlineSchemaEditor(props: InlineSchemaEditorProps) {
  const { schema, value = schema ?? {}, fullSchema, disabled = false, nested = false, labels } = props
  const { showLiveJson = true, path = [] } = props
  const dialect = dialectOf(fullSchema)
  const shown = isRecord(value) ? asReference(value, dialect) : value

  function change(patch: Patch) {
    // A boolean schema starts from a new empty object, which differs from `shown`. That is why the
    // empty patch of `configure` is still reported and turns `true` into {}.
    const next = patched(isRecord(shown) ? shown : {}, patch)
    if (disabled || next === shown) return
    // The owner gets the schema wrapped as it is to be stored, while the patch next to it refers
    // to the unwrapped form.
    props.onChange?.(aroundReference(next, dialect))
    props.update?.(patch)
    // Asks for the key and not for its value, since a removed example arrives as undefined and has
    // to be reported too.
    if ('example' in patch) props.onExampleChange?.(patch.example)
    if ('default' in patch) props.onDefaultChange?.(patch.default)
  }

  const surroundings: DesignerSurroundings = {
    document: fullSchema,
    dialect,
    disabled,
    // Handed down through the context, so sections can open an editor for a part without importing
    // this component.
    renderEditor: (editor) => (
      <InlineSchemaEditor {...editor} nested fullSchema={fullSchema} disabled={disabled} />
    ),
  }
  const form = isRecord(shown) ? (
    <InlineSchemaForm {...props} nested={nested} schema={shown} change={change} />
  ) : (
    <BooleanSchemaPanel {...props} value={shown} configure={() => change({})} />
  )
  return (
    <SchemaEditorLabelsProvider labels={labels}>
      <DesignerContext value={surroundings}>
        <RefusedTexts of={pathId(path)}>
          <div className="InlineSchemaEditor_root">
            {nested ? (
              form
            ) : (
              <div className="InlineSchemaEditor_shell">
                <div className="InlineSchemaEditor_editorPane">{form}</div>
                {showLiveJson && <SchemaPreview schema={value} path={path} />}
              </div>
            )}
          </div>
        </RefusedTexts>
      </DesignerContext>
    </SchemaEditorLabelsProvider>
  )
}

interface BooleanSchemaPanelProps extends InlineSchemaEditorProps {
  value: boolean
  configure: () => void
}

/** A schema that is no more than yes or no. */
function BooleanSchemaPanel(props: BooleanSchemaPanelProps) {
  // The panel flips the value by calling `onChange` directly, past `change`, because a patch
  // cannot express `true` or `false`. Its button is therefore locked when there is no `onChange`.
  const { value, disabled, onChange, onRequiredChange } = props
  const labels = useDesignerLabels()
  return (
    <section className="krDesignerSchemaSection kr-schema-boolean">
      <strong>{value ? labels.anyValueAllowed : labels.noValuesAllowed}</strong>
      <p>{labels.booleanSchemaNote}</p>
      {onRequiredChange && (
        <SwitchField label={labels.required} checked={props.required === true} onChange={onRequiredChange} />
      )}
      <div>
        <Button size="xs" disabled={disabled || !onChange} onClick={() => onChange?.(!value)}>
          {value ? labels.disallowAllValues : labels.allowAllValues}
        </Button>
        <Button size="xs" disabled={disabled} onClick={props.configure}>
          {labels.configureConstraints}
        </Button>
      </div>
    </section>
  )
}
