import { type CSSProperties, memo, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { classNames } from '../../ui-kit/class-names'
import { useSteadyCallbacks } from '../../ui-kit/use-steady-callbacks'
import type { EditorVariable } from '../model/editor-variables'
import { shownText } from './field-text'
import { floatWhenTall } from './float-when-tall'
import { type Field, openField } from './open-field'
import { TextWithReferences } from './text-with-references'
import { useVariableCard } from './use-variable-card'
import './variable-text-editor.css'

interface FieldCallbacks {
  /** Each change that the user makes. */
  onChange?: (text: string) => void
  /** Enter, with `submitOnEnter`. Where line breaks are allowed, Shift and Enter make one. */
  onSubmit?: (text: string) => void
  onFocus?: () => void
  onBlur?: () => void
}

interface FieldProps {
  value: string
  variables?: readonly EditorVariable[]
  disabled?: boolean
  readOnly?: boolean
  placeholder?: string
  ariaLabel: string
  /** What stands there can't be sent, or is not what the API wants. */
  invalid?: boolean
  /** Else arrow keys lead here. */
  isTabStop?: boolean
  className?: string
  autoFocus?: boolean
  submitOnEnter?: boolean
  allowLineBreaks?: boolean
  /** What may be typed or pasted. A longer `value` stays whole. */
  maxLength?: number
  /** In pixels: of the field at rest, and the most it grows to while it has the focus. */
  minHeight?: number
  maxFocusedHeight?: number
  /** A long text makes the field itself taller, or floats over what follows. */
  expansionMode?: 'inline' | 'overlay'
  /** "field" has a border of its own. */
  variant?: 'embedded' | 'field'
}

export type VariableTextEditorProps = FieldProps & FieldCallbacks

/** A text field that knows variables: it colours and explains them, and completes their names. */
export function VariableTextEditor(props: VariableTextEditorProps) {
  const { onChange, onSubmit, onFocus, onBlur, ...rest } = props
  const callbacks = useSteadyCallbacks({ onChange, onSubmit, onFocus, onBlur })
  return <VariableField {...rest} callbacks={callbacks} />
}

const noVariables: readonly EditorVariable[] = []
/** Of a text that nobody edits; a page may show hundreds. */
const mostAtRest = 16_384

const VariableField = memo(function VariableField({
  value,
  variables = noVariables,
  disabled = false,
  readOnly = false,
  placeholder = '',
  ariaLabel,
  invalid = false,
  isTabStop = true,
  className,
  autoFocus = false,
  submitOnEnter = false,
  allowLineBreaks = false,
  maxLength = 1_000_000,
  minHeight = 32,
  maxFocusedHeight = 320,
  expansionMode = 'inline',
  variant = 'embedded',
  callbacks,
}: FieldProps & { callbacks: Required<FieldCallbacks> }) {
  const editable = !disabled && !readOnly
  const options = useMemo(
    () => ({
      variables,
      editable,
      disabled,
      placeholder,
      ariaLabel,
      invalid,
      isTabStop,
      maxLength,
      allowLineBreaks,
    }),
    [variables, editable, disabled, placeholder, ariaLabel, invalid, isTabStop, maxLength, allowLineBreaks],
  )
  const submits = useRef(submitOnEnter)
  submits.current = submitOnEnter

  const place = useRef<HTMLDivElement>(null)
  const box = useRef<HTMLDivElement>(null)
  const field = useRef<Field>(null)
  /** A page may show hundreds of fields: each is plain text until somebody wants to write in it. */
  const [isOpen, setOpen] = useState(autoFocus && editable)
  const card = useVariableCard(variables, disabled)

  useLayoutEffect(() => {
    if (!isOpen) return
    const opened = openField(box.current!, value, options, {
      onChange: (text) => {
        card.hide()
        callbacks.onChange(text)
      },
      onSubmit(text, isHeld) {
        // Held, Enter would send a request again after each answer.
        if (submits.current && !isHeld) callbacks.onSubmit(text)
        return submits.current
      },
      onFocusChange: (isFocused) => (isFocused ? callbacks.onFocus() : callbacks.onBlur()),
      extensions: expansionMode === 'overlay' ? floatWhenTall(box.current!, place.current!) : [],
    })
    field.current = opened
    if (autoFocus) opened.view.focus()
    return () => opened.view.destroy()
  }, [isOpen])
  useLayoutEffect(() => field.current?.setOptions(options), [options])
  useLayoutEffect(() => field.current?.setText(value), [value])

  function open() {
    if (isOpen || !editable) return
    flushSync(() => setOpen(true))
  }

  return (
    <div
      ref={place}
      className={classNames('kr-variable-field', className)}
      data-variant={variant}
      data-expansion={expansionMode}
      data-disabled={disabled || undefined}
      data-readonly={readOnly || undefined}
      data-invalid={invalid || undefined}
      style={{ '--height': `${minHeight}px`, '--most-height': `${maxFocusedHeight}px` } as CSSProperties}
      {...card.handlers}
    >
      <div ref={box} className="kr-variable-field-box">
        {!isOpen && (
          // biome-ignore lint/a11y/useSemanticElements: an input can't colour its text
          <div
            role="textbox"
            className="kr-variable-field-face"
            tabIndex={disabled ? undefined : isTabStop ? 0 : -1}
            aria-label={ariaLabel}
            aria-invalid={invalid}
            aria-placeholder={placeholder || undefined}
            aria-disabled={disabled}
            aria-readonly={!editable}
            aria-multiline={allowLineBreaks}
            // The press was meant for the open field: it sets the caret, or begins a selection.
            onMouseDown={(event) => {
              open()
              if (!field.current) return
              event.preventDefault()
              field.current.view.contentDOM.dispatchEvent(new MouseEvent('mousedown', event.nativeEvent))
            }}
            onFocus={() => {
              open()
              field.current?.view.focus()
            }}
          >
            {value ? (
              <TextWithReferences
                text={shownText(value.slice(0, mostAtRest), options)}
                variables={variables}
              />
            ) : (
              <span className="kr-variable-field-placeholder" aria-hidden="true" data-text={placeholder} />
            )}
          </div>
        )}
      </div>
      {card.element}
    </div>
  )
})
