/*
 * Shows the credential fields of the documented sign-in right beside the request, and writes each
 * change straight to the session's store. The bar appears only while the chosen auth is of the
 * documented type, and then if credentials are lacking, the last answer was 401, or the focus is
 * inside. An answer below 400 ends the last case: focus moves on to the selected tab, and the bar
 * may go.
 */
import { type KeyboardEvent, useContext, useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { KeyFields } from '../../request/auth-panel/keys-beside'
import { SecretInput } from '../../request/auth-panel/secret-input'
import { useDebugSchemas } from '../../request/editor-schemas/debug-schema-context'
import { readAuthField, writeAuthField } from '../../request/model/auth/auth-fields'
import { authFieldLabelKey, authLabelKey } from '../../request/model/auth/auth-text-keys'
import { capabilityFor } from '../../request/model/auth/capability-table'
import { documentedAuth, lacksAnyCredential } from '../../request/model/auth/documented-auth'
import { carriesCredentials } from '../../request/model/credentials-of-request'
import { SettingFocusContext } from '../../request/setting-focus'
import { SubmitRequest } from '../../request/submit-request'
import { useServerVariables } from '../../request/use-server-variables'
import { Button } from '../../ui-kit/button'
import { KeyRound } from '../../ui-kit/icons'
import { TextInput } from '../../ui-kit/text-input'
import type { DebugSession } from '../session/debug-session'
import { useDebugSessionStore } from '../session/debug-session-store'
import './sign-in-bar.css'

/** Asks for what the document wants to be called with, until it is known or when the server has refused it. */
export function SignInBar({ session }: { session: Pick<DebugSession, 'store' | 'parsed' | 'protocol'> }) {
  const { t } = useTranslation()
  const { store, parsed, protocol } = session
  const auth = useDebugSessionStore(store, (state) => state.auth)
  const isRefused = useDebugSessionStore(store, ({ result }) => result?.status === 401)
  // A credential may also sit elsewhere in the request, so an empty auth alone does not count as
  // lacking.
  const isLacking = useDebugSessionStore(
    store,
    (state) => lacksAnyCredential(state.auth) && !carriesCredentials(state),
  )
  const submit = useContext(SubmitRequest)
  const { open } = useContext(SettingFocusContext)
  const variables = useServerVariables(useDebugSchemas().serverId)
  // It stays while somebody types, until the server has let them in.
  const [hasFocus, setHasFocus] = useState(false)
  const bar = useRef<HTMLElement>(null)
  const result = useDebugSessionStore(store, (state) => state.result)
  // Runs at each new result. A 404 or 500 leaves the bar as it is, and so does a result without a
  // status. On success the focus moves before the bar can vanish, since removing the focused field
  // would drop the focus to the page's body.
  useEffect(() => {
    if (result?.status === undefined || result.status >= 400 || !bar.current?.matches(':focus-within')) return
    bar.current
      .closest('.kr-request')
      ?.querySelector<HTMLElement>('[role="tab"][aria-selected="true"]')
      ?.focus()
    setHasFocus(false)
  }, [result])

  const capability = capabilityFor(auth.type, protocol)
  const isAsked = documentedAuth(parsed.doc, parsed.op)?.auth.type === capability.type
  // The first character typed may already end `isLacking`. Without `hasFocus` the field would then
  // disappear under the user's hands.
  if (!isAsked || !(hasFocus || isRefused || isLacking)) return null

  // Keeps secrets and the user name from the basic group. Where nothing remains, a button to the
  // auth settings stands in for the fields.
  const fields = capability.groups
    .flatMap((group) => (group.id === 'basic' ? group.fields : []))
    .filter(({ key, secret }) => secret || key === 'username')
  // Of several keys each goes by its own.
  const ownName = auth.keys && capability.type === 'apikey' ? auth.key : undefined
  // Enter sends only from an input. On a button it keeps its own meaning, a click.
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key === 'Enter' && event.target instanceof HTMLInputElement) submit?.()
  }
  return (
    <section
      ref={bar}
      className="kr-sign-in-bar"
      aria-label={t('auth.signIn.aria')}
      data-refused={isRefused || undefined}
      onKeyDown={onKeyDown}
      onFocus={() => setHasFocus(true)}
      onBlur={({ currentTarget, relatedTarget }) => {
        // Moving from one field to the next within the bar is no leaving. If the focus goes
        // nowhere, `relatedTarget` is null, which counts as leaving.
        if (!currentTarget.contains(relatedTarget)) afterPress(() => setHasFocus(false))
      }}
    >
      <KeyRound aria-hidden="true" />
      <strong>{ownName ?? t(authLabelKey(capability.type))}</strong>
      {fields.map(({ key, secret, placeholderKey }) => {
        const field = {
          value: String(readAuthField(auth, capability, key) ?? ''),
          placeholder: placeholderKey && t(placeholderKey),
        }
        const label = ownName ?? t(authFieldLabelKey(capability.type, key))
        // The change is written into the auth of the last render, so its other fields are kept.
        const change = (value: string) =>
          store.getState().setAuth(writeAuthField(auth, capability, key, value))
        return secret ? (
          <SecretInput key={key} {...field} ariaLabel={label} variables={variables} onChange={change} />
        ) : (
          <TextInput
            key={key}
            {...field}
            size="xs"
            aria-label={label}
            onChange={({ target }) => change(target.value)}
          />
        )
      })}
      <KeyFields auth={auth} variables={variables} onChange={store.getState().setAuth} />
      {fields.length === 0 && (
        <Button size="xs" onClick={() => open('auth')}>
          {t('auth.signIn.open')}
        </Button>
      )}
      <small>{t('auth.signIn.hint')}</small>
    </section>
  )
}

/** What the mouse presses at this moment must still lie under it when it is let go, or there is no click. */
function afterPress(action: () => void) {
  // Nothing is pressed when the focus leaves by the keyboard, so the action runs at once.
  // Otherwise it waits for `pointerup`, and the timeout lets the click that follows be delivered
  // first. Hiding the bar earlier could shift the layout and move the pressed button away from the
  // pointer.
  if (!document.querySelector(':active')) action()
  else addEventListener('pointerup', () => setTimeout(action), { once: true })
}
