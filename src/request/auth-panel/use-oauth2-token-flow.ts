import { useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { errorText } from '../../base/error-text'
import { newId } from '../../base/id'
import { fillBraces, nestedValues } from '../../base/names-in-braces'
import { timeText } from '../../locales/written'
import { useIsMounted } from '../../ui-kit/use-is-mounted'
import type { AuthConfig, OAuth2Config, OAuth2ExtraParameter } from '../model/auth/auth-config'
import {
  checkOAuth2Config,
  effectiveOAuth2Config,
  oauth2FailureText,
  withWholeEndpoints,
} from '../model/auth/oauth2-config'
import { mergeOAuth2Token, substituteAuthVariables, tokenInUse } from '../model/auth/oauth2-token'
import type { EditorVariable } from '../model/editor-variables'
import { oauth2Order } from '../oauth2-order'
import { renewedToken } from '../renewed-tokens'

const mostSavedTokens = 20

/** Gets, refreshes and keeps the tokens of one OAuth 2.0 record. A flow ends with the panel that began it. */
export function useOAuth2TokenFlow(
  auth: AuthConfig,
  variables: readonly EditorVariable[],
  onChange: (auth: AuthConfig) => void,
) {
  const { t } = useTranslation()
  const [flow, setFlow] = useState<'authorize' | 'refresh'>()
  const [error, setError] = useState('')
  /** What the user changes while a flow runs stays changed. */
  const latest = useRef({ auth, onChange })
  latest.current = { auth, onChange }
  const isInUse = useIsMounted()
  const isAuthorizing = useRef(false)
  useEffect(
    () => () => {
      if (isAuthorizing.current) void window.oauth2Api?.cancel().catch(() => {})
    },
    [],
  )

  const config = effectiveOAuth2Config(auth)
  const token = tokenInUse(auth)
  const savedTokens = auth.oauth2Tokens ?? []
  const update = (patch: Partial<OAuth2Config>) => onChange({ ...auth, oauth2: { ...config, ...patch } })

  const valueFor = nestedValues((name) => {
    const variable = variables.findLast((each) => each.name === name)
    if (!variable) throw new Error(t('auth.oauth2.varNotDefinedError', { name }))
    return variable.value ?? ''
  })
  const fillIn = (text: string) => fillBraces(text, valueFor)

  async function obtain(isRefresh: boolean) {
    const host = window.oauth2Api
    if (!host) throw new Error(t('auth.oauth2.desktopAuthorizeError'))
    const { value: baseUrl } = variables.findLast(({ name }) => name === 'baseUrl') ?? {}
    const resolved = withWholeEndpoints(substituteAuthVariables(config, fillIn), baseUrl)
    checkOAuth2Config(resolved, isRefresh, t)
    const payload = await oauth2Order(resolved, config)
    if (!isInUse.current) throw new Error('Authorization cancelled.')
    return isRefresh && token
      ? renewedToken(token, ({ refreshToken = '' }) => host.refresh(payload, refreshToken))
      : host.authorize({ ...payload, farewell: t('auth.oauth2.farewell') })
  }

  async function acquire(isRefresh = false) {
    setError('')
    setFlow(isRefresh ? 'refresh' : 'authorize')
    isAuthorizing.current = !isRefresh
    try {
      const answer = await obtain(isRefresh)
      if (!isInUse.current) return
      const now = latest.current
      const others = (now.auth.oauth2Tokens ?? []).filter(
        ({ accessToken }) => !isRefresh || accessToken !== now.auth.oauth2Token?.accessToken,
      )
      const time = timeText(Date.now(), 'clock')
      const name = config.tokenName || t('auth.oauth2.defaultTokenName', { time })
      const saved = [...others, { ...answer, id: newId(), name, config }]
      const record = {
        ...now.auth,
        oauth2: effectiveOAuth2Config(now.auth),
        oauth2Tokens: saved.slice(-mostSavedTokens),
      }
      now.onChange(mergeOAuth2Token(record, answer))
    } catch (failure) {
      const text = oauth2FailureText(errorText(failure), config, isRefresh, t)
      if (isInUse.current) setError(text ?? '')
    } finally {
      isAuthorizing.current = false
      if (isInUse.current) setFlow(undefined)
    }
  }

  const extraParameters = config.extraParameters ?? []
  return {
    config,
    token,
    busy: flow !== undefined,
    mayCancel: flow === 'authorize',
    error,
    update,
    acquire,
    cancel: () => void window.oauth2Api?.cancel().catch(() => {}),

    savedTokens,
    selectSavedToken(id: string) {
      const saved = savedTokens.find((token) => token.id === id)
      if (saved) onChange(mergeOAuth2Token({ ...auth, oauth2: saved.config }, saved))
    },
    removeToken() {
      const { oauth2Token, ...rest } = auth
      onChange({
        ...rest,
        oauth2Tokens: savedTokens.filter(({ accessToken }) => accessToken !== oauth2Token?.accessToken),
        parameters: { ...auth.parameters, accessToken: '' },
      })
    },

    extraParameters,
    addExtraParameter: () =>
      update({ extraParameters: [...extraParameters, { name: '', value: '', stage: 'token', in: 'body' }] }),
    updateExtraParameter: (index: number, patch: Partial<OAuth2ExtraParameter>) =>
      update({ extraParameters: extraParameters.with(index, { ...extraParameters[index]!, ...patch }) }),
    removeExtraParameter: (index: number) => update({ extraParameters: extraParameters.toSpliced(index, 1) }),
  }
}
