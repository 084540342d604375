/*
 * Draws the labelled rows of the form, one kind around a control of the caller's choice and one
 * around a switch.
 */
import { type ReactNode, useId } from 'react'
import { said } from '../../locales/said'
import { Switch } from '../../ui-kit/switch'
import { useDesigner } from './designer-context'

interface FieldProps {
  label: string
  error?: string
  /** Takes the whole width of the form's two columns. */
  wide?: boolean
  /**
   * The caller has to spread these onto its control: the id ties it to the label, and the
   * description points to the error, which is in the page only while there is one.
   */
  children: (control: { id: string; 'aria-invalid': boolean; 'aria-describedby'?: string }) => ReactNode
}

export function Field({ label, error, wide, children }: FieldProps) {
  const id = useId()
  const errorId = `${id}-error`
  return (
    <div className="kr-schema-field" data-wide={wide || undefined}>
      <label htmlFor={id}>{label}</label>
      {children({ id, 'aria-invalid': Boolean(error), 'aria-describedby': error && errorId })}
      {error && (
        <p id={errorId} role="alert">
          {said(error)}
        </p>
      )}
    </div>
  )
}

interface SwitchFieldProps {
  /** Visible, and the accessible name. */
  label: string
  hint?: string
  checked: boolean
  onChange: (checked: boolean) => void
}

export function SwitchField({ label, hint, checked, onChange }: SwitchFieldProps) {
  // Taken from the surrounding designer, so callers need not pass it on and a disabled editor
  // locks its switches too.
  const { disabled } = useDesigner()
  const id = useId()
  return (
    <div className="kr-schema-switch" title={hint}>
      <Switch id={id} size="xs" label={label} checked={checked} disabled={disabled} onChange={onChange} />
      <label htmlFor={id}>{label}</label>
    </div>
  )
}
