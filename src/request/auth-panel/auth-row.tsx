/*
 * Supplies the two building blocks of the sign-in forms: a row with label and optional help beside
 * its control, and a text field that offers variables.
 */
import type { ReactNode } from 'react'
import type { EditorVariable } from '../model/editor-variables'
import { VariableTextEditor, type VariableTextEditorProps } from '../variable-text/variable-text-editor'

export interface AuthRowProps {
  label: string
  help?: string
  children: ReactNode
}

export function AuthRow({ label, help, children }: AuthRowProps) {
  return (
    <div className="kr-auth-row">
      <div>
        {label}
        {help && <p>{help}</p>}
      </div>
      <div>{children}</div>
    </div>
  )
}

interface AuthTextProps extends Pick<VariableTextEditorProps, 'value' | 'placeholder' | 'readOnly'> {
  ariaLabel: string
  variables: readonly EditorVariable[]
  /**
   * Off unless set, so a field refuses line breaks by default.
   */
  multiline?: boolean
  onChange: (value: string) => void
}

/**
 * Takes multiline out of the props, since the editor knows it as allowLineBreaks.
 */
export const AuthText = ({ multiline = false, ...rest }: AuthTextProps) => (
  <VariableTextEditor {...rest} variant="field" minHeight={28} allowLineBreaks={multiline} />
)
