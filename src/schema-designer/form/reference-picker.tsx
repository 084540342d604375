/*
 * Lets the user link a schema to a target in the document through `$ref`, inside a section that
 * folds. A choice goes out through `change` as the patch that `referencePatch` builds; the empty
 * option and the button both clear `$ref`. With a reference set the section is held open,
 * otherwise the user's own toggling decides.
 */
import { useState } from 'react'
import { Button } from '../../ui-kit/button'
import { NativeSelect } from '../../ui-kit/native-select'
import { useDesignerLabels } from '../labels/designer-labels'
import { referencePatch, refTargets, targetName } from '../model/ref-targets'
import { useDesigner } from './designer-context'
import { Field } from './fields'
import type { SectionProps } from './section'

export function ReferenceSection({ schema, change }: SectionProps) {
  const labels = useDesignerLabels()
  const { document, disabled } = useDesigner()
  const [isOpen, setIsOpen] = useState(false)
  // A `$ref` that is no string is treated as no reference.
  const reference = typeof schema.$ref === 'string' ? schema.$ref : ''
  // A reference that is not among the targets gets an option of its own below, as the select could
  // not show it otherwise.
  const targets = refTargets(document)
  return (
    <details
      className="InlineSchemaEditor_reference kr-schema-details"
      open={isOpen || reference !== ''}
      onToggle={({ currentTarget }) => {
        // The browser has already closed the element when this runs, and React sees no changed
        // `open` to correct, so it is opened again directly.
        if (reference) currentTarget.open = true
        // Read after the line above, so it becomes true while a reference is set, and the section
        // stays open when that reference is then cleared.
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
                onChange={({ target: { value } }) =>
                  change(value ? referencePatch(schema, value) : { $ref: undefined })
                }
              >
                <option value="">{labels.noReference}</option>
                {reference && !targets.includes(reference) && <option>{reference}</option>}
                {/* By the name alone, so that typing it finds it. */}
                {targets.map((target) => (
                  <option key={target} value={target}>
                    {targetName(target)}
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
