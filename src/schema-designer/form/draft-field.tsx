import type { KeyboardEvent } from 'react'
import { sameValue } from '../../openapi/text/same-value'
import { LinesInput } from '../../ui-kit/lines-input'
import { TextArea } from '../../ui-kit/text-area'
import { TextInput } from '../../ui-kit/text-input'
import { useDesigner } from './designer-context'
import { Field } from './fields'
import { useDraft } from './use-draft'
import { useRefusedUndo } from './use-refused-undo'

interface DraftFieldProps {
  label: string
  value: unknown
  /** The value that a text stands for. */
  parse: (text: string) => unknown
  /** A text with something against it stays on the screen and is not reported. */
  errorOf?: (text: string) => string | undefined
  onChange: (value: unknown) => void
  /** On several lines, laid out as people read JSON. */
  isLong?: boolean
  /** Takes both columns of the form. */
  wide?: boolean
  placeholder?: string
  inputMode?: 'decimal'
  className?: string
}

/** An input for a value that is typed as text. */
export function DraftField(props: DraftFieldProps) {
  const { label, value, parse, errorOf, onChange, isLong = false, wide = isLong, ...rest } = props
  const { disabled } = useDesigner()
  const isRefused = (typed: string) => errorOf?.(typed) !== undefined
  const draft = useDraft({ name: label, value, parse, isRefused, indent: isLong ? 2 : 0 })
  const { text, sound, type } = draft
  const undoRefused = useRefusedUndo({ text, sound, isRefused: () => isRefused(text), write: type })
  function change({ target }: { target: { value: string } }) {
    const typed = type(target.value)
    if (!isRefused(target.value) || !sameValue(typed, value)) onChange(typed)
  }
  function onKeyDown(event: KeyboardEvent) {
    if (undoRefused(event) || event.key !== 'Escape' || !isRefused(text) || event.nativeEvent.isComposing)
      return
    event.stopPropagation()
    type(sound())
  }
  return (
    <Field label={label} error={errorOf?.(text)} wide={wide}>
      {(control) => {
        const own = { disabled, value: text, onChange: change, onKeyDown, onBlur: draft.leave }
        const shared = { ...rest, ...control, ...own, 'data-own-escape': isRefused(text) || undefined }
        if (isLong) return <TextArea {...shared} className="kr-text-area kr-schema-code" rows={4} />
        if (rest.inputMode) return <TextInput {...shared} size="xs" autoComplete="off" />
        return <LinesInput {...shared} size="xs" />
      }}
    </Field>
  )
}

/** Reports nothing instead of an empty text. */
export const TextField = (props: Omit<DraftFieldProps, 'parse' | 'errorOf' | 'isLong'>) => (
  <DraftField {...props} parse={(text) => text || undefined} />
)
