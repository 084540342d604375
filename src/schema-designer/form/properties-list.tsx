/*
 * Lists the properties of an object schema and lets the user add, copy, rename, change and remove
 * them. Each action builds a new schema from the current one and hands it to `replace`; the rows
 * follow once it comes back as a prop. Only the rows near the visible part are in the DOM, between
 * two spacers that stand for the others. Adding therefore has to scroll and render before it can
 * focus the new name field.
 */
import { useRef } from 'react'
import { flushSync } from 'react-dom'
import type { JsonObject } from '../../base/record'
import { uniqueName } from '../../base/unique-name'
import type { Schema } from '../../openapi/document'
import { Button } from '../../ui-kit/button'
import { changeAndFocus } from '../../ui-kit/change-and-focus'
import { Plus } from '../../ui-kit/icons'
import { useVirtualRows } from '../../ui-kit/tree/use-virtual-rows'
import { useDesignerLabels } from '../labels/designer-labels'
import { cloneSchema } from '../model/clone-schema'
import { runGuarded } from '../model/guard'
import { removePart, renameMember, setProperty } from '../model/properties'
import { setRequiredAt } from '../model/required'
import { propertiesOf } from '../model/sub-schemas'
import { useDesigner } from './designer-context'
import { PropertyRow } from './property-row'
import type { SectionProps } from './section'

/** With the gap below it. */
const rowHeight = 70

interface PropertiesListProps extends SectionProps {
  replace: (schema: JsonObject) => void
}

export function PropertiesList({ schema, replace }: PropertiesListProps) {
  const labels = useDesignerLabels()
  const { disabled } = useDesigner()
  const box = useRef<HTMLDivElement>(null)
  const properties = [...propertiesOf(schema)]
  // A `required` that is no array counts as empty, so no row shows as required then.
  const required = new Set(Array.isArray(schema.required) ? schema.required : [])
  // Adding, duplicating and the check in each row ask the same set, so they agree on which names
  // are free.
  const names = new Set(properties.map(([name]) => name))
  const isTaken = (name: string) => names.has(name)
  // The spacers are multiples of `rowHeight`. With 40 properties, `start` 10 and `end` 20 they are
  // 700 and 1400 pixels high, so a row styled to another height would make the scroll position
  // drift.
  const { start, end, measure } = useVirtualRows(box, properties.length, rowHeight)

  // `data-place` counts in the whole list, not in the rendered slice. A row outside the slice has
  // no element, and nothing is found for it.
  const nameField = (at: number) => box.current?.querySelector<HTMLInputElement>(`[data-place="${at}"] input`)

  /** A new property wants another name first. */
  function append(name: string, value: Schema) {
    // Rendered at once, because the next line reads a `scrollHeight` that must already include the
    // new row.
    flushSync(() => replace(setProperty(schema, name, value)))
    box.current!.scrollTop = box.current!.scrollHeight
    // Setting `scrollTop` alone does not render the last rows in time. Measuring inside
    // `flushSync` puts them into the DOM before the field is looked up.
    flushSync(measure)
    // `properties` is still the list from before the addition, so its length is the place of the
    // new last row: with three properties before, the new one stands at place 3.
    const field = nameField(properties.length)
    field?.focus()
    field?.select()
  }

  // Starts one above the count and goes up past taken names. With `a` and `property3` present it
  // tries `property3` first and settles on `property4`.
  const add = () => {
    let number = properties.length + 1
    while (isTaken(`property${number}`)) number++
    append(`property${number}`, { type: 'string' })
  }
  const duplicate = (name: string) => {
    // Where no copy comes back, nothing is added and the list stays as it is.
    const copy = runGuarded('commit', () => cloneSchema(propertiesOf(schema).get(name)), undefined)
    if (copy === undefined) return
    append(uniqueName(`${name}Copy`, isTaken, ''), copy)
  }
  // After the removal the next property has moved up to the same place and gets the focus. If the
  // last one was removed, the focus goes to the one before it; if it was the only one, neither
  // place has a field.
  const remove = (name: string, at: number) =>
    changeAndFocus(
      () => replace(removePart(schema, ['properties', name]) as JsonObject),
      () => nameField(at) ?? nameField(at - 1),
    )

  // Rows are keyed by place and not by name: an accepted rename would change a name key, mount the
  // row anew and take the focus from its input.
  return (
    <section className="krDesignerSchemaSection">
      <header>
        <h4>{labels.properties}</h4>
        <Button size="xs" variant="ghost" leadingIcon={<Plus />} disabled={disabled} onClick={add}>
          {labels.addProperty}
        </Button>
      </header>
      {properties.length === 0 && <p>{labels.noProperties}</p>}
      <div ref={box} className="kr-schema-properties" onScroll={measure}>
        <div style={{ height: start * rowHeight }} />
        {properties.slice(start, end).map(([name, property], index) => (
          <div key={start + index} data-place={start + index}>
            <PropertyRow
              name={name}
              schema={property}
              required={required.has(name)}
              isTaken={isTaken}
              onRename={(wanted) => replace(renameMember(schema, ['properties'], name, wanted) as JsonObject)}
              onRequired={(flag) => replace(setRequiredAt(schema, [], name, flag) as JsonObject)}
              onChange={(changed) => replace(setProperty(schema, name, changed))}
              onDuplicate={() => duplicate(name)}
              onRemove={() => remove(name, start + index)}
            />
          </div>
        ))}
        <div style={{ height: (properties.length - end) * rowHeight }} />
      </div>
    </section>
  )
}
