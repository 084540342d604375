import { Eye, EyeOff } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { IconButton } from '../../ui-kit/icon-button'
import { TextArea } from '../../ui-kit/text-area'
import { TextInput } from '../../ui-kit/text-input'
import './secret-input.css'

export interface SecretInputProps {
  value: string
  onChange: (value: string) => void
  ariaLabel: string
  placeholder?: string
  readOnly?: boolean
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
  ...rest
}: SecretInputProps) {
  const { t } = useTranslation()
  const { show, hide } = toggle ?? { show: t('auth.oauth2.showSecret'), hide: t('auth.oauth2.hideSecret') }
  const [isShown, setShown] = useState(false)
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
          type={isShown ? 'text' : 'password'}
          onChange={(event) => onChange(event.target.value)}
        />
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
