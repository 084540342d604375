import { useTranslation } from 'react-i18next'
import { timeText } from '../../locales/written'
import { DesktopRequiredNotice } from '../../platform/desktop-required-notice'
import { Button } from '../../ui-kit/button'
import { Plus } from '../../ui-kit/icons'
import { Notice } from '../../ui-kit/notice'
import { Select } from '../../ui-kit/select'
import { Switch } from '../../ui-kit/switch'
import type { AuthConfig, OAuth2Config, OAuth2Token } from '../model/auth/auth-config'
import { isSecretOAuth2Field, oauth2FieldKey, oauth2Fields } from '../model/auth/oauth2-config'
import type { EditorVariable } from '../model/editor-variables'
import { AuthRow, AuthText } from './auth-row'
import { ExtraParameterRow } from './extra-parameter-row'
import { SecretInput } from './secret-input'
import { useOAuth2TokenFlow } from './use-oauth2-token-flow'

const grants = [
  { value: 'pkce', labelKey: 'auth.oauth2.grantPkce' },
  { value: 'authorization_code', labelKey: 'auth.oauth2.grantAuthCode' },
  { value: 'implicit', labelKey: 'auth.oauth2.grantImplicit' },
  { value: 'password', labelKey: 'auth.oauth2.grantPassword' },
  { value: 'client_credentials', labelKey: 'auth.oauth2.grantClientCreds' },
]

export interface OAuth2PanelProps {
  auth: AuthConfig
  variables: readonly EditorVariable[]
  readOnly: boolean
  onChange: (auth: AuthConfig) => void
}

/** The token that is sent, and the form that gets a new one. */
export function OAuth2Panel({ auth, variables, readOnly, onChange }: OAuth2PanelProps) {
  const { t } = useTranslation()
  const flow = useOAuth2TokenFlow(auth, variables, onChange)
  const { config, token, busy } = flow
  const onDesktop = window.oauth2Api !== undefined
  const isLocked = readOnly || busy
  const parameter = (key: string, otherwise = '') => String(auth.parameters?.[key] ?? otherwise)
  const setParameter = (key: string) => (value: string) =>
    onChange({ ...auth, parameters: { ...auth.parameters, [key]: value } })

  return (
    <>
      <h3>{t('auth.cap.oauth2.label')}</h3>
      <h4>{t('auth.oauth2.currentToken')}</h4>
      <div className="kr-auth-card">
        {flow.savedTokens.length > 0 && (
          <AuthRow label={t('auth.oauth2.savedToken')}>
            <Select
              size="xs"
              fluid
              ariaLabel={t('auth.oauth2.savedToken')}
              value={flow.savedTokens.find(({ accessToken }) => accessToken === token?.accessToken)?.id ?? ''}
              disabled={isLocked}
              options={[
                { value: '', label: t('auth.oauth2.chooseToken') },
                ...flow.savedTokens.map(({ id, name }) => ({ value: id, label: name })),
              ]}
              onValueChange={flow.selectSavedToken}
            />
          </AuthRow>
        )}
        <AuthRow label={t('auth.oauth2.accessToken')}>
          <SecretInput
            ariaLabel={t('auth.oauth2.accessToken')}
            placeholder={t('auth.oauth2.currentAccessTokenPh')}
            value={parameter('accessToken')}
            variables={variables}
            readOnly={isLocked}
            onChange={setParameter('accessToken')}
          />
        </AuthRow>
        <AuthRow label={t('auth.oauth2.headerPrefix')}>
          <AuthText
            ariaLabel={t('auth.oauth2.headerPrefix')}
            placeholder="Bearer"
            value={parameter('headerPrefix', 'Bearer')}
            variables={variables}
            readOnly={isLocked}
            onChange={setParameter('headerPrefix')}
          />
        </AuthRow>
        <AuthRow label={t('auth.oauth2.autoRefresh')} help={t('auth.oauth2.autoRefreshHelp')}>
          <Switch
            size="xs"
            label={t('auth.oauth2.autoRefresh')}
            checked={config.autoRefresh}
            disabled={readOnly}
            onChange={(autoRefresh) => flow.update({ autoRefresh })}
          />
        </AuthRow>
      </div>
      {token && <TokenStatus token={token} name={config.tokenName} />}

      <h4>{t('auth.oauth2.configureToken')}</h4>
      <div className="kr-auth-card">
        <AuthRow label={t('auth.oauth2.grantType')}>
          <Select
            size="xs"
            fluid
            ariaLabel={t('auth.oauth2.grantType')}
            value={config.grantType}
            disabled={isLocked}
            options={grants.map(({ value, labelKey }) => ({ value, label: t(labelKey) }))}
            onValueChange={(grantType) =>
              flow.update({ grantType: grantType as NonNullable<OAuth2Config['grantType']> })
            }
          />
        </AuthRow>
        {oauth2Fields(config).map((field) => {
          const label = t(oauth2FieldKey(field))
          const control = {
            ariaLabel: label,
            value: config[field] ?? '',
            readOnly: isLocked,
            onChange: (value: string) => flow.update({ [field]: value }),
          }
          return (
            <AuthRow key={field} label={label}>
              {isSecretOAuth2Field(field) ? (
                <SecretInput {...control} variables={variables} />
              ) : (
                <AuthText {...control} variables={variables} />
              )}
            </AuthRow>
          )
        })}
        {config.grantType !== 'implicit' && (
          <AuthRow label={t('auth.oauth2.clientAuth')}>
            <Select
              size="xs"
              fluid
              ariaLabel={t('auth.oauth2.clientAuth')}
              value={config.clientAuthentication}
              disabled={isLocked}
              options={[
                { value: 'body', label: t('auth.oauth2.clientAuthBody') },
                { value: 'basic', label: t('auth.oauth2.clientAuthBasic') },
              ]}
              onValueChange={(value) => flow.update({ clientAuthentication: value as 'body' | 'basic' })}
            />
          </AuthRow>
        )}
        {(config.grantType === 'pkce' || config.grantType === 'authorization_code') && (
          <AuthRow label={t('auth.oauth2.authorizeInBrowser')}>
            <Switch
              size="xs"
              label={t('auth.oauth2.authorizeInBrowser')}
              checked={config.useBrowser ?? false}
              disabled={isLocked}
              onChange={(useBrowser) => flow.update({ useBrowser })}
            />
          </AuthRow>
        )}
      </div>
      <details>
        <summary>{t('auth.oauth2.advancedParams')}</summary>
        {flow.extraParameters.map((extra, index) => (
          <ExtraParameterRow
            key={index}
            extra={extra}
            number={index + 1}
            variables={variables}
            readOnly={readOnly}
            onChange={(patch) => flow.updateExtraParameter(index, patch)}
            onRemove={() => flow.removeExtraParameter(index)}
          />
        ))}
        <Button
          size="xs"
          variant="ghost"
          leadingIcon={<Plus />}
          disabled={readOnly}
          onClick={flow.addExtraParameter}
        >
          {t('auth.oauth2.addParam')}
        </Button>
      </details>

      {!onDesktop && <DesktopRequiredNotice feature="oauth2" />}
      {flow.error && (
        <Notice variant="danger" title={t('auth.oauth2.authFailed')}>
          {flow.error}
        </Notice>
      )}
      <div className="kr-auth-actions">
        <Button
          variant="primary"
          loading={busy}
          disabled={isLocked || !onDesktop}
          title={onDesktop ? undefined : t('auth.oauth2.desktopOnlyTitle')}
          onClick={() => flow.acquire()}
        >
          {t('auth.oauth2.getNewToken')}
        </Button>
        <Button
          disabled={isLocked || !onDesktop || !token?.refreshToken}
          title={onDesktop ? undefined : t('auth.oauth2.desktopOnlyTitle')}
          onClick={() => flow.acquire(true)}
        >
          {t('auth.oauth2.refresh')}
        </Button>
        {flow.mayCancel && (
          <Button variant="ghost" onClick={flow.cancel}>
            {t('common.cancel')}
          </Button>
        )}
        {!busy && token && (
          <Button variant="ghost" disabled={readOnly} onClick={flow.removeToken}>
            {t('auth.oauth2.removeToken')}
          </Button>
        )}
      </div>
    </>
  )
}

function TokenStatus({ token, name }: { token: OAuth2Token; name?: string }) {
  const { t } = useTranslation()
  const expiry = token.expiresAt
    ? t('auth.oauth2.expires', { date: timeText(token.expiresAt, 'moment') })
    : t('auth.oauth2.noExpiry')
  return (
    <p role="status" className="kr-auth-token-status">
      {[name || t('auth.oauth2.statusCurrentToken'), expiry, token.scope].filter(Boolean).join(' · ')}
    </p>
  )
}
