/*
 * Edits what is particular to a schema of type object: its properties, the limits on their number,
 * and what holds for properties that are not listed. The property list hands back whole schemas
 * through `replace`, while the limits and the additional properties send patches through `change`.
 * Nothing is stored here; what is shown is derived from `schema` on each render.
 */
import { isRecord, type JsonObject } from '../../base/record'
import type { Schema } from '../../openapi/document'
import { NativeSelect } from '../../ui-kit/native-select'
import { useDesignerLabels } from '../labels/designer-labels'
import { useDesigner } from './designer-context'
import { Field } from './fields'
import { NestedSchemaCard } from './nested-schema-card'
import { NumberFields } from './number-fields'
import { PropertiesList } from './properties-list'
import type { SectionProps } from './section'

interface ObjectSchemaEditorProps extends SectionProps {
  /**
   * Takes the complete new schema, where `change` takes only the keywords that differ.
   */
  replace: (schema: JsonObject) => void
}

export function ObjectSchemaEditor({ schema, change, replace }: ObjectSchemaEditorProps) {
  return (
    <>
      <PropertiesList schema={schema} change={change} replace={replace} />
      <div className="kr-schema-grid">
        <NumberFields schema={schema} change={change} keywords={['minProperties', 'maxProperties']} />
      </div>
      <AdditionalProperties schema={schema} change={change} />
    </>
  )
}

function AdditionalProperties({ schema, change }: SectionProps) {
  const labels = useDesignerLabels()
  const { disabled } = useDesigner()
  const { additionalProperties: stored } = schema
  // What the nested card edits, and what choosing "schema" writes. Without a stored object it
  // starts as a string schema.
  const own: Schema = isRecord(stored) ? stored : { type: 'string' }
  // Maps each option to the value it writes. With `false` stored, choosing "schema" writes `{
  // type: 'string' }`. Choosing "deny" overwrites a nested schema with `false`, and as `own` is
  // read from the stored value, going back to "schema" begins with the string schema again.
  const choices = { allow: undefined, deny: false, schema: own }
  // An object or `null` shows as "schema", `false` as "deny". The rest, such as `true` or a
  // missing keyword, shows as "allow".
  let choice: keyof typeof choices = isRecord(stored) || stored === null ? 'schema' : 'allow'
  if (stored === false) choice = 'deny'
  return (
    <section className="krDesignerSchemaSection">
      <Field label={labels.additionalProperties}>
        {({ id }) => (
          <NativeSelect
            id={id}
            size="xs"
            fluid
            disabled={disabled}
            value={choice}
            onChange={({ target }) =>
              change({ additionalProperties: choices[target.value as keyof typeof choices] })
            }
          >
            <option value="allow">{labels.allowAnyProperty}</option>
            <option value="deny">{labels.disallowExtraProperties}</option>
            <option value="schema">{labels.validateWithSchema}</option>
          </NativeSelect>
        )}
      </Field>
      {choice === 'schema' && (
        <NestedSchemaCard
          title={labels.additionalPropertySchema}
          configureLabel={labels.configureAdditionalPropertySchema}
          panelTitle={labels.additionalPropertiesPanelTitle}
          schema={own}
          path={['additionalProperties']}
          onChange={(additionalProperties) => change({ additionalProperties })}
        />
      )}
    </section>
  )
}
