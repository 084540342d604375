import { useId, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { IconButton } from '../../ui-kit/icon-button'
import { Eye, EyeOff } from '../../ui-kit/icons'
import { TextArea } from '../../ui-kit/text-area'
import { TextInput } from '../../ui-kit/text-input'
import type { EditorVariable } from '../model/editor-variables'
import './secret-input.css'

export interface SecretInputProps {
  value: string
  onChange: (value: string) => void
  ariaLabel: string
  placeholder?: string
  readOnly?: boolean
  /** Offered where braces open. */
  variables?: readonly EditorVariable[]
  multiline?: boolean
  /** What the button at its end says in place of the usual words. */
  toggle?: { show: string; hide: string }
}

export function SecretInput({
  value,
  onChange,
  ariaLabel,
  multiline = false,
  toggle,
  variables = [],
  ...rest
}: SecretInputProps) {
  const { t } = useTranslation()
  const { show, hide } = toggle ?? { show: t('auth.oauth2.showSecret'), hide: t('auth.oauth2.hideSecret') }
  const [isShown, setShown] = useState(false)
  const listId = useId()
  // The name of a variable is no secret, and has to be read to be typed.
  const isName = /^\{\{[^{}]*\}{0,2}$/.test(value)
  const field = {
    ...rest,
    value,
    'aria-label': ariaLabel,
    size: 'xs',
    autoComplete: 'off',
    'data-secret': true,
    // Password managers would offer the user's own.
    'data-lpignore': 'true',
  } as const
  return (
    <span className="kr-secret-input">
      {multiline ? (
        <TextArea
          {...field}
          rows={3}
          data-masked={!isShown || undefined}
          onChange={(event) => onChange(event.target.value)}
        />
      ) : (
        <TextInput
          {...field}
          type={isShown || isName ? 'text' : 'password'}
          list={isName ? listId : undefined}
          onChange={(event) => onChange(event.target.value)}
        />
      )}
      {isName && (
        <datalist id={listId}>
          {variables.map(({ name }) => (
            <option key={name} value={`{{${name}}}`} />
          ))}
        </datalist>
      )}
      <IconButton
        icon={isShown ? <EyeOff /> : <Eye />}
        label={isShown ? hide : show}
        disabled={rest.readOnly}
        onClick={() => setShown(!isShown)}
      />
    </span>
  )
}
