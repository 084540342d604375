import { useState } from 'react'
import { memberNames } from '../../base/members'
import { isRecord } from '../../base/record'
import { Button } from '../../ui-kit/button'
import { NativeSelect } from '../../ui-kit/native-select'
import { useDesignerLabels } from '../labels/designer-labels'
import { refTargets } from '../model/ref-targets'
import { useDesigner } from './designer-context'
import { Field } from './fields'
import type { SectionProps } from './section'

/**
 * What is said beside a reference stays, and counts again when the reference goes. Only what a new schema begins with
 * gives way: nothing is both a text and the object that it refers to.
 */
export function ReferenceSection({ schema, change }: SectionProps) {
  const labels = useDesignerLabels()
  const { document, disabled } = useDesigner()
  const [isOpen, setIsOpen] = useState(false)
  const reference = typeof schema.$ref === 'string' ? schema.$ref : ''
  const targets = refTargets(document)
  const hasFields = isRecord(schema.properties) && memberNames(schema.properties).length > 0

  function refer(target: string) {
    if (!target) return change({ $ref: undefined })
    change({ $ref: target, type: undefined, ...(!hasFields && { properties: undefined }) })
  }
  return (
    <details
      className="InlineSchemaEditor_reference kr-schema-details"
      open={isOpen || reference !== ''}
      onToggle={({ currentTarget }) => {
        if (reference) currentTarget.open = true
        setIsOpen(currentTarget.open)
      }}
    >
      <summary>{reference ? labels.referenceLinked : labels.referenceOptional}</summary>
      {(isOpen || reference) && (
        <div className="kr-schema-reference">
          <Field label="$ref">
            {({ id }) => (
              <NativeSelect
                id={id}
                size="xs"
                fluid
                disabled={disabled}
                value={reference}
                onChange={({ target }) => refer(target.value)}
              >
                <option value="">{labels.noReference}</option>
                {reference && !targets.includes(reference) && <option>{reference}</option>}
                {/* By the name alone, so that typing it finds it. */}
                {targets.map((target) => (
                  <option key={target} value={target}>
                    {target.slice(target.lastIndexOf('/') + 1)}
                  </option>
                ))}
              </NativeSelect>
            )}
          </Field>
          {reference && (
            <Button size="xs" disabled={disabled} onClick={() => change({ $ref: undefined })}>
              {labels.useInlineSchema}
            </Button>
          )}
        </div>
      )}
    </details>
  )
}
