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
}

export function SecretInput({ value, onChange, ariaLabel, multiline = false, ...rest }: SecretInputProps) {
  const { t } = useTranslation()
  const [isShown, setShown] = useState(false)
  const field = {
    ...rest,
    value,
    'aria-label': ariaLabel,
    size: 'xs',
    autoComplete: 'off',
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
        label={t(isShown ? 'auth.oauth2.hideSecret' : 'auth.oauth2.showSecret')}
        disabled={rest.readOnly}
        onClick={() => setShown(!isShown)}
      />
    </span>
  )
}
