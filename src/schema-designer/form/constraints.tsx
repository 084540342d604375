/*
 * Draws the fields that limit strings and numbers. Both sets begin with the choice of a format and
 * leave the numeric keywords to NumberFields, and every field reports a patch for its own keyword
 * through change. The exclusive limits are the one place where the dialect matters, because their
 * values are of another kind there.
 */
import { Select } from '../../ui-kit/select'
import { useDesignerLabels } from '../labels/designer-labels'
import { useDesigner } from './designer-context'
import { TextField } from './draft-field'
import { SwitchField } from './fields'
import { NumberFields } from './number-fields'
import type { SectionProps } from './section'

interface ConstraintsProps extends SectionProps {
  /**
   * The formats to choose from; the caller picks those that suit the type.
   */
  formats: readonly string[]
}

const lengths = ['minLength', 'maxLength'] as const
const limits = ['multipleOf', 'minimum', 'maximum'] as const
/**
 * Numbers of their own under json-schema, but flags beside minimum and maximum in the other
 * dialects.
 */
const exclusiveLimits = ['exclusiveMinimum', 'exclusiveMaximum'] as const

export function StringConstraints({ schema, change, formats }: ConstraintsProps) {
  const labels = useDesignerLabels()
  return (
    <div className="kr-schema-grid">
      <FormatSelect schema={schema} change={change} formats={formats} />
      <TextField
        className="kr-schema-code"
        label={labels.pattern}
        value={schema.pattern}
        onChange={(pattern) => change({ pattern })}
      />
      <NumberFields schema={schema} change={change} keywords={lengths} labels={labels} />
    </div>
  )
}

/**
 * As a flag, an exclusive limit counts as on for any truthy value, so a number such as 5 left in
 * an older document shows as on. Using the switch replaces it with true or undefined.
 */
export function NumericConstraints({ schema, change, formats }: ConstraintsProps) {
  const labels = useDesignerLabels()
  const { dialect } = useDesigner()
  return (
    <div className="kr-schema-grid">
      <FormatSelect schema={schema} change={change} formats={formats} />
      <NumberFields schema={schema} change={change} keywords={limits} labels={labels} />
      {dialect === 'json-schema' ? (
        <NumberFields schema={schema} change={change} keywords={exclusiveLimits} labels={labels} />
      ) : (
        // There they say whether the limit itself is allowed.
        exclusiveLimits.map((keyword) => (
          <SwitchField
            key={keyword}
            label={labels[keyword]}
            checked={Boolean(schema[keyword])}
            onChange={(checked) => change({ [keyword]: checked || undefined })}
          />
        ))
      )}
    </div>
  )
}

function FormatSelect({ schema, change, formats }: ConstraintsProps) {
  const labels = useDesignerLabels()
  const { disabled } = useDesigner()
  // A format that is no text counts as none. With date and uuid on offer and iban in the schema,
  // the choices are none, date, uuid and iban; the set keeps a known format from showing twice,
  // and the filter drops the empty one, which already stands for none.
  const format = typeof schema.format === 'string' ? schema.format : ''
  // A format that nobody has heard of stays visible all the same.
  const names = new Set([...formats, format].filter(Boolean))
  return (
    <div className="kr-schema-field">
      <span>{labels.format}</span>
      <Select
        ariaLabel={labels.format}
        size="xs"
        fluid
        disabled={disabled}
        value={format}
        onValueChange={(value) => change({ format: value || undefined })}
        options={[
          { value: '', label: labels.none },
          ...[...names].map((name) => ({ value: name, label: name })),
        ]}
      />
    </div>
  )
}
