import { type ComponentProps, useState } from 'react'
import { TextInput } from '../../../ui-kit/text-input'

type FieldProps = Omit<
  ComponentProps<typeof TextInput>,
  'value' | 'min' | 'max' | 'step' | 'type' | 'onChange'
>

export interface BoundedNumberInputProps extends FieldProps {
  value: number
  min: number
  max: number
  /** "any" allows fractions. */
  step?: number | 'any'
  onValueChange: (value: number) => void
}

/** A number field that hands on only numbers in its range; on leaving it shows the last of them again. */
export function BoundedNumberInput({
  value,
  min,
  max,
  step = 1,
  onValueChange,
  onBlur,
  ...rest
}: BoundedNumberInputProps) {
  const [text, setText] = useState(String(value))
  const [shown, setShown] = useState(value)
  if (value !== shown) {
    setShown(value)
    if (Number(text) !== value) setText(String(value))
  }

  const accepted = (typed: string): number | undefined => {
    const number = Number(typed)
    const fits = step === 'any' ? Number.isFinite(number) : Number.isInteger(number)
    return typed.trim() && fits && number >= min && number <= max ? number : undefined
  }

  return (
    <TextInput
      {...rest}
      type="number"
      {...{ min, max, step }}
      value={text}
      onChange={(event) => {
        setText(event.target.value)
        const number = accepted(event.target.value)
        if (number !== undefined) onValueChange(number)
      }}
      onBlur={(event) => {
        if (accepted(text) === undefined) setText(String(value))
        onBlur?.(event)
      }}
    />
  )
}
