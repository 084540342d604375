import { useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { errorText } from '../../base/error-text'
import { newId } from '../../base/id'
import { fillBraces, nestedValues } from '../../base/names-in-braces'
import { timeText } from '../../locales/written'
import type { AuthConfig, OAuth2Config, OAuth2ExtraParameter } from '../model/auth/auth-config'
import { checkOAuth2Config, effectiveOAuth2Config, oauth2FailureText } from '../model/auth/oauth2-config'
import { mergeOAuth2Token, refreshedToken, substituteAuthVariables } from '../model/auth/oauth2-token'
import type { EditorVariable } from '../model/editor-variables'
import { oauth2Order } from '../oauth2-order'

const mostSavedTokens = 20

/** Gets, refreshes and keeps the tokens of one OAuth 2.0 record. A flow ends with the panel that began it. */
export function useOAuth2TokenFlow(
  auth: AuthConfig,
  variables: readonly EditorVariable[],
  onChange: (auth: AuthConfig) => void,
) {
  const { t } = useTranslation()
  const [busy, setBusy] = useState(false)
  const [error, setError] = useState('')
  /** What the user changes while a flow runs stays changed. */
  const latest = useRef({ auth, onChange })
  latest.current = { auth, onChange }
  const isInUse = useRef(true)
  const isUnderWay = useRef(false)
  useEffect(() => {
    isInUse.current = true
    return () => {
      isInUse.current = false
      if (isUnderWay.current) void window.oauth2Api?.cancel().catch(() => {})
    }
  }, [])

  const config = effectiveOAuth2Config(auth)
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
    const resolved = substituteAuthVariables(config, fillIn)
    checkOAuth2Config(resolved, isRefresh, t)
    const payload = await oauth2Order(resolved, config)
    if (!isInUse.current) throw new Error('Authorization cancelled.')
    return isRefresh
      ? host.refresh(payload, auth.oauth2Token?.refreshToken ?? '')
      : host.authorize({ ...payload, farewell: t('auth.oauth2.farewell') })
  }

  async function acquire(isRefresh = false) {
    setError('')
    setBusy(true)
    isUnderWay.current = true
    try {
      const answer = await obtain(isRefresh)
      if (!isInUse.current) return
      const now = latest.current
      const token = isRefresh ? refreshedToken(now.auth, answer) : answer
      const others = (now.auth.oauth2Tokens ?? []).filter(
        ({ accessToken }) => !isRefresh || accessToken !== now.auth.oauth2Token?.accessToken,
      )
      const time = timeText(Date.now(), 'clock')
      const name = config.tokenName || t('auth.oauth2.defaultTokenName', { time })
      const saved = [...others, { ...token, id: newId(), name, config }]
      const record = {
        ...now.auth,
        oauth2: effectiveOAuth2Config(now.auth),
        oauth2Tokens: saved.slice(-mostSavedTokens),
      }
      now.onChange(mergeOAuth2Token(record, token))
    } catch (failure) {
      const text = oauth2FailureText(errorText(failure), config, isRefresh, t)
      if (isInUse.current) setError(text ?? '')
    } finally {
      isUnderWay.current = false
      if (isInUse.current) setBusy(false)
    }
  }

  const extraParameters = config.extraParameters ?? []
  return {
    config,
    busy,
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
