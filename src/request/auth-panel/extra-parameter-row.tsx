/*
 * Draws one extra OAuth 2.0 parameter as a line of controls: name, value, stage, place and a
 * remove button. The row holds no copy of the parameter. It reports each edit as a patch and
 * leaves merging and removal to the owner of the list.
 */
import { useTranslation } from 'react-i18next'
import { IconButton } from '../../ui-kit/icon-button'
import { Trash2 } from '../../ui-kit/icons'
import { NativeSelect } from '../../ui-kit/native-select'
import type { OAuth2ExtraParameter } from '../model/auth/auth-config'
import type { EditorVariable } from '../model/editor-variables'
import { AuthText } from './auth-row'

/**
 * Shown in this order. Each entry is both the stored value and the end of a text key, as 'token'
 * gives auth.oauth2.extra.stage.token, so a new one needs its text as well.
 */
const stages = ['authorize', 'token', 'refresh'] as const
/**
 * Follows the same pattern, with keys under auth.oauth2.extra.place.
 */
const places = ['body', 'query', 'header'] as const

export interface ExtraParameterRowProps {
  extra: OAuth2ExtraParameter
  /** Its place in the list, from 1. */
  number: number
  variables: readonly EditorVariable[]
  readOnly: boolean
  /**
   * Gets only the property that changed, such as { name } or { in }; the receiver must merge it,
   * or the other properties are lost.
   */
  onChange: (patch: Partial<OAuth2ExtraParameter>) => void
  onRemove: () => void
}

export function ExtraParameterRow(props: ExtraParameterRowProps) {
  // Renamed to n because the label texts are filled in under that name. It keeps the labels of
  // several rows apart.
  const { extra, number: n, variables, readOnly, onChange, onRemove } = props
  const { t } = useTranslation()
  return (
    <div className="kr-auth-extra">
      <AuthText
        ariaLabel={t('auth.oauth2.extra.nameAria', { n })}
        placeholder={t('debug.parameterTable.name')}
        value={extra.name}
        variables={variables}
        readOnly={readOnly}
        onChange={(name) => onChange({ name })}
      />
      <AuthText
        ariaLabel={t('auth.oauth2.extra.valueAria', { n })}
        placeholder={t('common.value')}
        value={extra.value}
        variables={variables}
        readOnly={readOnly}
        onChange={(value) => onChange({ value })}
      />
      <NativeSelect
        size="xs"
        aria-label={t('auth.oauth2.extra.stageAria', { n })}
        value={extra.stage}
        disabled={readOnly}
        onChange={(event) => onChange({ stage: event.target.value as OAuth2ExtraParameter['stage'] })}
      >
        {stages.map((stage) => (
          <option key={stage} value={stage}>
            {t(`auth.oauth2.extra.stage.${stage}`)}
          </option>
        ))}
      </NativeSelect>
      <NativeSelect
        size="xs"
        aria-label={t('auth.oauth2.extra.placeAria', { n })}
        value={extra.in}
        disabled={readOnly}
        onChange={(event) => onChange({ in: event.target.value as OAuth2ExtraParameter['in'] })}
      >
        {places.map((place) => (
          <option key={place} value={place}>
            {t(`auth.oauth2.extra.place.${place}`)}
          </option>
        ))}
      </NativeSelect>
      <IconButton
        icon={<Trash2 />}
        label={t('auth.oauth2.extra.remove', { n })}
        disabled={readOnly}
        onClick={onRemove}
      />
    </div>
  )
}
