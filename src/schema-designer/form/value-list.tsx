import { Plus, X } from 'lucide-react'
import { useRef, useState } from 'react'
import { Button } from '../../ui-kit/button'
import { changeAndFocus } from '../../ui-kit/change-and-focus'
import { IconButton } from '../../ui-kit/icon-button'
import { fillLabel } from '../labels/fill-label'
import type { DesignerType } from '../model/designer-type'
import { parseValueText } from '../model/value-text'
import { useDesigner } from './designer-context'
import { DraftField } from './draft-field'
import { inputModeOf } from './typed-value-input'

interface ValueListProps {
  title: string
  addLabel: string
  emptyLabel: string
  /** With a place for the entry's number. */
  entryLabel: string
  removeLabel: string
  values: unknown[]
  type: DesignerType
  errorOf: (text: string) => string | undefined
  /** Nothing instead of an empty list. */
  onChange: (values: unknown[] | undefined) => void
}

const firstValues: Partial<Record<DesignerType, unknown>> = {
  boolean: true,
  integer: 0,
  number: 0,
  null: null,
  array: [],
  object: {},
}

/** A list of values of one type, each in a line of its own. */
export function ValueList(props: ValueListProps) {
  const { title, addLabel, emptyLabel, entryLabel, removeLabel, values, type, errorOf, onChange } = props
  const { disabled } = useDesigner()
  const section = useRef<HTMLElement>(null)
  const [removals, setRemovals] = useState(0)
  const newest = () => [...section.current!.querySelectorAll<HTMLElement>('input, textarea')].at(-1)

  return (
    <section ref={section} className="krDesignerSchemaSection">
      <header>
        <h4>{title}</h4>
        <Button
          size="xs"
          variant="ghost"
          leadingIcon={<Plus />}
          disabled={disabled}
          onClick={() =>
            changeAndFocus(() => onChange([...values, type in firstValues ? firstValues[type] : '']), newest)
          }
        >
          {addLabel}
        </Button>
      </header>
      {values.length === 0 && <p>{emptyLabel}</p>}
      {values.map((value, at) => (
        <div key={at} className="krDesignerSchemaNestedCard">
          <DraftField
            // What was typed for an entry goes with it.
            key={removals}
            label={fillLabel(entryLabel, { index: at + 1 })}
            value={value}
            // A list has no gaps: what stands for no value is null.
            parse={(text) => parseValueText(text, type) ?? null}
            errorOf={errorOf}
            inputMode={inputModeOf(type)}
            onChange={(changed) => onChange(values.with(at, changed))}
          />
          <IconButton
            className="krDesignerSchemaIconButton"
            icon={<X />}
            label={removeLabel}
            disabled={disabled}
            onClick={() => {
              setRemovals(removals + 1)
              onChange(values.length > 1 ? values.toSpliced(at, 1) : undefined)
            }}
          />
        </div>
      ))}
    </section>
  )
}
