/*
 * Offers a text field with a list of suggestions, while the text itself belongs to the caller:
 * each change goes out through `onValueChange` and comes back as `value`. The one piece of state
 * kept here is whether that text narrows the list. Typing switches this on, and closing the list
 * switches it off.
 */
import { Combobox as ArkCombobox, createListCollection } from '@ark-ui/react/combobox'
import { useMemo, useState } from 'react'
import { ChevronDown } from './icons'
import './menu-surface.css'
import './combobox.css'

export interface ComboboxProps {
  label: string
  value: string
  onValueChange: (value: string) => void
  /** What is often wanted; any other text will do as well. */
  options: readonly string[]
  disabled?: boolean
}

/** A text field that knows what is often typed there. */
export function Combobox({ label, value, onValueChange, options, disabled }: ComboboxProps) {
  // Opened by its button or an arrow key, the list shows everything, whatever stands in the field.
  const [isFiltering, setIsFiltering] = useState(false)
  // Outer spaces don't count, so `  ab ` looks for `ab`. An empty field gives an empty text, which
  // every option includes, so the whole list stays.
  const typed = value.trim().toLowerCase()
  const shown = isFiltering ? options.filter((option) => option.includes(typed)) : options
  // Filtering makes a new array on each render, so the memo goes by the joined text: the
  // collection stays the same object while the same options are shown in the same order.
  const collection = useMemo(() => createListCollection({ items: shown }), [shown.join('\n')])
  return (
    <ArkCombobox.Root
      className="kr-combobox"
      collection={collection}
      inputValue={value}
      onInputValueChange={({ inputValue, reason }) => {
        // Picking an option changes the text too, but for another reason, and must not narrow the
        // list.
        setIsFiltering(reason === 'input-change')
        onValueChange(inputValue)
      }}
      onOpenChange={({ open }) => !open && setIsFiltering(false)}
      allowCustomValue
      selectionBehavior="replace"
      disabled={disabled}
      positioning={{ placement: 'bottom-start', gutter: 4, sameWidth: true, strategy: 'fixed' }}
      lazyMount
      unmountOnExit
    >
      <ArkCombobox.Label>{label}</ArkCombobox.Label>
      <ArkCombobox.Control className="kr-combobox-control">
        <ArkCombobox.Input className="kr-text-input" data-size="sm" spellCheck={false} autoComplete="off" />
        <ArkCombobox.Trigger aria-label={label}>
          <ChevronDown aria-hidden="true" />
        </ArkCombobox.Trigger>
      </ArkCombobox.Control>
      <ArkCombobox.Positioner>
        <ArkCombobox.Content className="kr-menu-surface kr-combobox-content">
          {shown.map((option) => (
            <ArkCombobox.Item key={option} item={option} className="kr-menu-row">
              <ArkCombobox.ItemText>{option}</ArkCombobox.ItemText>
            </ArkCombobox.Item>
          ))}
        </ArkCombobox.Content>
      </ArkCombobox.Positioner>
    </ArkCombobox.Root>
  )
}
