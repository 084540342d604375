/*
 * Builds a sign-in form from the groups and fields that a capability describes, so a kind needs no
 * component of its own. Each field's value is read from auth by its key, and a change is written
 * into a new auth that goes to onChange. The control is chosen by the field's description: switch,
 * select, secret input or text editor.
 */
import { useTranslation } from 'react-i18next'
import { Select } from '../../ui-kit/select'
import { Switch } from '../../ui-kit/switch'
import type { AuthCapability, AuthField, AuthFieldGroup } from '../model/auth/auth-capability'
import type { AuthConfig } from '../model/auth/auth-config'
import { readAuthField, writeAuthField } from '../model/auth/auth-fields'
import { authFieldLabelKey, authGroupKey, authLabelKey } from '../model/auth/auth-text-keys'
import type { EditorVariable } from '../model/editor-variables'
import { AuthRow, AuthText } from './auth-row'
import { SecretInput } from './secret-input'

export interface CapabilityFieldsProps {
  auth: AuthConfig
  capability: AuthCapability
  variables: readonly EditorVariable[]
  readOnly: boolean
  onChange: (auth: AuthConfig) => void
}

/** The fields of any kind but OAuth 2.0. */
export function CapabilityFields({ auth, capability, variables, readOnly, onChange }: CapabilityFieldsProps) {
  const { t } = useTranslation()
  // Called as a function, not rendered as a component: being created anew on each render, it would
  // count as a new component type each time, and the inputs would lose focus and state while one
  // types.
  const card = ({ fields }: AuthFieldGroup) => (
    <div className="kr-auth-card">
      {fields.map((field) => {
        const label = t(authFieldLabelKey(capability.type, field.key))
        return (
          <AuthRow key={field.key} label={label}>
            <AuthFieldControl
              // A secret that was shown is hidden again under another kind.
              key={capability.type}
              field={field}
              label={label}
              value={readAuthField(auth, capability, field.key)}
              variables={variables}
              readOnly={readOnly}
              onChange={(value) => onChange(writeAuthField(auth, capability, field.key, value))}
            />
          </AuthRow>
        )
      })}
    </div>
  )
  return (
    <>
      <h3>{t(authLabelKey(capability.type))}</h3>
      {capability.groups.map((group) =>
        group.id === 'advanced' ? (
          <details key={group.id}>
            <summary>{t(authGroupKey(group.id))}</summary>
            {card(group)}
          </details>
        ) : (
          <div key={group.id}>{card(group)}</div>
        ),
      )}
    </>
  )
}

interface AuthFieldControlProps {
  field: AuthField
  label: string
  value: string | boolean | undefined
  variables: readonly EditorVariable[]
  readOnly: boolean
  onChange: (value: string | boolean) => void
}

function AuthFieldControl({ field, label, value, variables, readOnly, onChange }: AuthFieldControlProps) {
  const { t } = useTranslation()
  const { kind, options = [], secret, multiline } = field
  // Both the boolean and the text 'true' count as on; undefined, false and any other text count as
  // off.
  if (kind === 'boolean') {
    return (
      <Switch
        size="xs"
        label={label}
        checked={value === true || value === 'true'}
        disabled={readOnly}
        onChange={onChange}
      />
    )
  }
  // A select without a value shows its first option: undefined with a first option 'MD5' gives
  // 'MD5'. That is display only, as nothing is written until onChange. A stored empty string stays
  // empty, because ?? replaces only null and undefined.
  const text = String(value ?? (kind === 'select' ? options[0]?.value : undefined) ?? '')
  if (kind === 'select') {
    // A stored value that we don't know stays what it is.
    const all = options.some((option) => option.value === text) ? options : [...options, { value: text }]
    // An added unknown value has no labelKey, so its raw value becomes the label; the 'in' test is
    // what lets both shapes share one list.
    return (
      <Select
        size="xs"
        ariaLabel={label}
        value={text}
        disabled={readOnly}
        options={all.map((option) => ({
          value: option.value,
          label: 'labelKey' in option && option.labelKey ? t(option.labelKey) : option.value,
        }))}
        onValueChange={onChange}
      />
    )
  }
  const common = {
    value: text,
    ariaLabel: label,
    placeholder: field.placeholderKey ? t(field.placeholderKey) : field.placeholder,
    readOnly,
    multiline,
    onChange,
  }
  // Both take the same props, and both are defined at module level, so the choice is stable
  // between renders and the field keeps its state.
  const Field = secret ? SecretInput : AuthText
  return <Field {...common} variables={variables} />
}
