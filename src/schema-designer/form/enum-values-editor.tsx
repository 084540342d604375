/*
 * Edits the allowed values of a schema as a list of texts, each checked against the type that the
 * form is laid out for. The whole list goes back through `change` under `enum`; an `enum` that is
 * not an array is shown as an empty list.
 */
import { type SchemaEditorLabels, useDesignerLabels } from '../labels/designer-labels'
import type { DesignerType } from '../model/designer-type'
import { isBlank, isValidValueText } from '../model/value-text'
import type { SectionProps } from './section'
import { ValueList } from './value-list'

const advice: Partial<Record<DesignerType, keyof SchemaEditorLabels>> = {
  boolean: 'enumUseTrueFalse',
  integer: 'enumValidInteger',
  number: 'enumValidNumber',
}

export function EnumValuesEditor({ schema, change, type }: SectionProps & { type: DesignerType }) {
  const labels = useDesignerLabels()
  return (
    <ValueList
      title={labels.enum}
      addLabel={labels.addEnum}
      emptyLabel={labels.noEnumValues}
      entryLabel={labels.enumValue}
      removeLabel={labels.removeEnumValue}
      values={Array.isArray(schema.enum) ? schema.enum : []}
      type={type}
      errorOf={(text) => {
        const key = advice[type]
        // A type without advice, such as string, takes every text, so an empty string can be an
        // allowed value there.
        if (!key) return undefined
        if (isBlank(text)) return labels.enumEnterValueOrRemove
        return isValidValueText(text, type) ? undefined : labels[key]
      }}
      onChange={(values) => change({ enum: values })}
    />
  )
}
