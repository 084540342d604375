import { Fragment } from 'react'
import { useTranslation } from 'react-i18next'
import type { AuthConfig } from '../model/auth/auth-config'
import { writeKeyBeside } from '../model/auth/auth-fields'
import type { EditorVariable } from '../model/editor-variables'
import { AuthRow } from './auth-row'
import { SecretInput } from './secret-input'

interface KeyFieldsProps {
  auth: AuthConfig
  variables: readonly EditorVariable[]
  readOnly?: boolean
  /** Each has a row with its name. */
  inRows?: boolean
  onChange: (auth: AuthConfig) => void
}

/** Fields for the API keys that a document wants beside its sign-in, each by the name under which it is sent. */
export function KeyFields({ auth, variables, readOnly, inRows, onChange }: KeyFieldsProps) {
  const { t } = useTranslation()
  return Object.entries(auth.keys ?? {}).map(([name, { key = name, value = '' }]) => {
    const field = (
      <SecretInput
        value={value}
        ariaLabel={key}
        placeholder={t('auth.ph.enterKeyValue')}
        variables={variables}
        readOnly={readOnly}
        onChange={(typed) => onChange(writeKeyBeside(auth, name, typed))}
      />
    )
    return inRows ? (
      <AuthRow key={name} label={key}>
        {field}
      </AuthRow>
    ) : (
      <Fragment key={name}>
        <strong>{key}</strong>
        {field}
      </Fragment>
    )
  })
}
