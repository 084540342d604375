import { type KeyboardEvent, useRef, useState } from 'react'
import { Button } from '../../ui-kit/button'
import { changeAndFocus } from '../../ui-kit/change-and-focus'
import { IconButton } from '../../ui-kit/icon-button'
import { Plus, X } from '../../ui-kit/icons'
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

/** A list of values of one type, each in a line of its own. */
export function ValueList(props: ValueListProps) {
  const { title, addLabel, emptyLabel, entryLabel, removeLabel, values, type, errorOf, onChange } = props
  const { disabled } = useDesigner()
  const section = useRef<HTMLElement>(null)
  const [removals, setRemovals] = useState(0)
  /** An entry at the end that counts once something stands in it. */
  const [isBegun, setIsBegun] = useState(false)
  const entries = isBegun ? [...values, undefined] : values
  const fields = () => [...section.current!.querySelectorAll<HTMLTextAreaElement>('input, textarea')]
  const add = () =>
    changeAndFocus(
      () => setIsBegun(true),
      () => fields().at(-1),
    )

  function write(at: number, value: unknown) {
    // What was typed last turned out to be the beginning of no value.
    const isNone = value === undefined
    if (isNone || at === values.length) setIsBegun(isNone)
    const changed = isNone ? values.toSpliced(at, 1) : values.toSpliced(at, 1, value)
    onChange(changed.length > 0 ? changed : undefined)
  }

  /** Enter leads on to the next entry, and begins one after the last. */
  function goOn(event: KeyboardEvent) {
    const at = fields().indexOf(event.target as HTMLTextAreaElement)
    const { value = '' } = fields()[at] ?? {}
    // Longer texts have lines of their own.
    if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing || value.includes('\n'))
      return
    if (value === '') return
    event.preventDefault()
    if (at < entries.length - 1) fields()[at + 1]!.focus()
    else add()
  }

  return (
    <section ref={section} className="krDesignerSchemaSection">
      <header>
        <h4>{title}</h4>
        <Button size="xs" variant="ghost" leadingIcon={<Plus />} disabled={disabled} onClick={add}>
          {addLabel}
        </Button>
      </header>
      {entries.length === 0 && <p>{emptyLabel}</p>}
      {entries.map((value, at) => (
        // biome-ignore lint/a11y/noStaticElementInteractions: hears of a key in its field
        <div key={at} className="krDesignerSchemaNestedCard" onKeyDown={goOn}>
          <DraftField
            // What was typed for an entry goes with it.
            key={removals}
            label={fillLabel(entryLabel, { index: at + 1 })}
            value={value}
            // A list has no gaps: what stands for no value is null.
            parse={(text) => parseValueText(text, type) ?? null}
            errorOf={(text) => (text === '' && at === values.length ? undefined : errorOf(text))}
            inputMode={inputModeOf(type)}
            onChange={(changed) => write(at, changed)}
          />
          <IconButton
            className="krDesignerSchemaIconButton"
            icon={<X />}
            label={removeLabel}
            disabled={disabled}
            onClick={() => {
              setRemovals(removals + 1)
              if (at === values.length) setIsBegun(false)
              else onChange(values.length > 1 ? values.toSpliced(at, 1) : undefined)
            }}
          />
        </div>
      ))}
    </section>
  )
}
