/*
 * Puts the sign-in panel together: the rail for kind and place on one side, and notices, fields
 * and extra API keys on the other. The auth value is owned by the caller. Each action derives a
 * whole new AuthConfig from the present one and hands it to onChange, so nothing changes until the
 * caller passes it back. The capability looked up for type and protocol steers both the rail and
 * the fields.
 */
import { useTranslation } from 'react-i18next'
import type { Protocol } from '../../openapi/operation-protocol'
import { Notice } from '../../ui-kit/notice'
import type { AuthConfig } from '../model/auth/auth-config'
import { authTarget, setAuthTarget } from '../model/auth/auth-fields'
import {
  authKindsForProtocol,
  capabilityFor,
  defaultAuthFor,
  withAuthKind,
} from '../model/auth/capability-table'
import { useServerVariables } from '../use-server-variables'
import { AuthKindRail, type DocumentedSignIn } from './auth-kind-rail'
import './auth-panel.css'
import { CapabilityFields } from './capability-fields'
import { KeyFields } from './keys-beside'
import { OAuth2Panel } from './oauth2-panel'

export interface AuthPanelProps {
  value: AuthConfig
  onChange: (auth: AuthConfig) => void
  /** The environment whose variables the fields offer. */
  serverId?: string
  readOnly?: boolean
  /** What the request really travels over. */
  protocol?: Protocol
  documented?: DocumentedSignIn
}

export function AuthPanel({
  value: auth,
  onChange,
  serverId = '',
  readOnly = false,
  protocol = 'http',
  documented,
}: AuthPanelProps) {
  const { t } = useTranslation()
  const variables = useServerVariables(serverId)
  // May describe another kind when the protocol does not offer auth.type. The comparison below
  // notices this; the panel then shows a notice instead of fields that would belong to the wrong
  // kind.
  const capability = capabilityFor(auth.type, protocol)
  const isOffered = capability.type === auth.type
  const onDesktop = window.protocolApi !== undefined
  // Kind 'none' is ruled out first, as it sends no credential whose place could matter.
  const usesHeader = auth.type !== 'none' && authTarget(capability, auth) === 'header'
  // Shared by the three field components. The keys are drawn whenever auth.keys exists, even if
  // the kind is 'none' or not offered.
  const fields = { auth, variables, readOnly, onChange }

  return (
    <div className="kr-auth-panel" data-panel="auth">
      <AuthKindRail
        auth={auth}
        capability={capability}
        choices={authKindsForProtocol(protocol)}
        protocol={protocol}
        readOnly={readOnly}
        documented={documented}
        onSelectType={(type) => onChange(withAuthKind(auth, type))}
        onReset={() => onChange(defaultAuthFor('none'))}
        onChangeTarget={(target) => onChange(setAuthTarget(auth, capability, target))}
      />
      <div className="kr-auth-main">
        {auth.type !== 'none' && <Notice>{t('auth.sessionCredentials')}</Notice>}
        {!onDesktop && capability.requiresDesktop && (
          <Notice variant="warning">{t('auth.desktopRequired')}</Notice>
        )}
        {!onDesktop && protocol === 'websocket' && usesHeader && (
          <Notice variant="warning">{t('auth.wsAuthNotice')}</Notice>
        )}
        {!isOffered && <Notice>{t('auth.unsupported', { type: auth.type, protocol })}</Notice>}
        {isOffered &&
          auth.type !== 'none' &&
          (auth.type === 'oauth2' ? (
            <OAuth2Panel {...fields} />
          ) : (
            <CapabilityFields {...fields} capability={capability} />
          ))}
        {auth.keys && (
          <div className="kr-auth-card">
            <KeyFields {...fields} inRows />
          </div>
        )}
      </div>
    </div>
  )
}
