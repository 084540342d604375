/*
 * Draws the side column of the sign-in panel: a select for the kind, a reset button, a description
 * and a select for where the credential goes. It holds no state; every choice leaves through a
 * callback, and the new auth comes back as a prop. The entry for the document's own sign-in shares
 * the list with the real kinds but takes a path of its own.
 */
import { useTranslation } from 'react-i18next'
import type { Protocol } from '../../openapi/operation-protocol'
import { IconButton } from '../../ui-kit/icon-button'
import { RotateCcw } from '../../ui-kit/icons'
import { Select } from '../../ui-kit/select'
import type { AuthCapability } from '../model/auth/auth-capability'
import type { AuthConfig, AuthKind } from '../model/auth/auth-config'
import { authTarget } from '../model/auth/auth-fields'
import { authDescriptionKey, authLabelKey, authTargetKey } from '../model/auth/auth-text-keys'

/** How the document of a request wants it to sign in. */
export interface DocumentedSignIn {
  type: AuthKind
  /** Gives up what was chosen for this request alone. */
  follow: () => void
}

export interface AuthKindRailProps {
  auth: AuthConfig
  /** The kind as the protocol offers it. */
  capability: AuthCapability
  /**
   * The kinds to list. The type in auth may be missing from them; its raw name is then the
   * select's placeholder.
   */
  choices: readonly AuthCapability[]
  protocol: Protocol
  readOnly: boolean
  /**
   * When given, it adds a first entry, which counts as selected while auth.scheme is set. Choosing
   * that entry calls follow, not onSelectType.
   */
  documented?: DocumentedSignIn
  onSelectType: (type: AuthKind) => void
  onReset: () => void
  onChangeTarget: (target: string) => void
}

/** Among the kinds: whatever the document says. */
const asDocumented = 'documented'

/** Which kind, and where its credential goes. */
export function AuthKindRail(props: AuthKindRailProps) {
  const { auth, capability, choices, protocol, readOnly, documented } = props
  const { onSelectType, onReset, onChangeTarget } = props
  const { t } = useTranslation()
  const { target } = capability
  // Header always stays; the other places go when the protocol is in denyQueryOn. With options
  // header and query and 'websocket' denied, a websocket request is offered header alone, while an
  // http request gets both.
  const places =
    target.mode === 'header'
      ? ['header']
      : target.options.filter((option) => option === 'header' || !target.denyQueryOn?.includes(protocol))
  // Widened to string so that the 'documented' entry, which is no AuthKind, fits into the same
  // list.
  const kinds = choices.map(({ type }) => ({ value: type as string, label: t(authLabelKey(type)) }))
  const type = documented && t(authLabelKey(documented.type))
  return (
    <div className="kr-auth-rail">
      <span className="kr-auth-rail-label">{t('auth.authType')}</span>
      <div className="kr-auth-type">
        <Select
          fluid
          ariaLabel={t('auth.authTypeAria')}
          value={documented && auth.scheme !== undefined ? asDocumented : auth.type}
          placeholder={auth.type}
          disabled={readOnly}
          options={
            documented ? [{ value: asDocumented, label: t('auth.asDocumented', { type }) }, ...kinds] : kinds
          }
          onValueChange={(chosen) =>
            chosen === asDocumented ? documented?.follow() : onSelectType(chosen as AuthKind)
          }
        />
        <IconButton
          size="sm"
          icon={<RotateCcw />}
          label={t('auth.resetAuth')}
          disabled={readOnly || auth.type === 'none'}
          onClick={onReset}
        />
      </div>
      <p>{t(authDescriptionKey(capability.type))}</p>
      {auth.type !== 'none' && (
        <>
          <span className="kr-auth-rail-label">{t('auth.addToLabel')}</span>
          <Select
            fluid
            ariaLabel={t('auth.addToAria')}
            value={authTarget(capability, auth)}
            disabled={readOnly || target.mode === 'header'}
            options={places.map((place) => ({ value: place, label: t(authTargetKey(place)) }))}
            onValueChange={onChangeTarget}
          />
        </>
      )}
    </div>
  )
}
