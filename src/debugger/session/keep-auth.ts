import { onAuthStored, readStoredAuth, signInKeyOf, storeAuth } from '../../documents/requests/auth-storage'
import { sameValue } from '../../openapi/text/same-value'
import type { AuthConfig } from '../../request/model/auth/auth-config'
import { documentedAuth, lacksCredentials } from '../../request/model/auth/documented-auth'
import type { ParsedOperation } from '../../request/model/sending/parsed-operation'
import type { DebugSessionStore } from './debug-session-store'
import { authKeyOf, type SessionTarget } from './session-target'

const describedAuth = (target: SessionTarget, { doc, op }: ParsedOperation) =>
  'scratchId' in target ? undefined : documentedAuth(doc, op)

/** Its own sign-in, or the one that its document asks for, with what was entered for another of its requests. */
export function openingAuth(target: SessionTarget, found: ParsedOperation): AuthConfig {
  const own = readStoredAuth(authKeyOf(target))
  if (own) return own
  const described = describedAuth(target, found)
  if (!described) return { type: 'none' }
  return readStoredAuth(signInKeyOf(target.documentId, described.scheme)) ?? described.auth
}

/**
 * Credentials are entered once for a document: all its requests that sign in alike share them. One whose kind of
 * sign-in is changed has its own from then on.
 */
export function keepAuth(
  store: DebugSessionStore,
  target: () => SessionTarget,
  found: () => ParsedOperation,
) {
  /** Where its sign-in is kept. */
  const keyFor = (auth: AuthConfig) => {
    const own = authKeyOf(target())
    const described = readStoredAuth(own) ? undefined : describedAuth(target(), found())
    return described?.auth.type === auth.type ? signInKeyOf(target().documentId, described.scheme) : own
  }
  let isFollowing = false
  const unsubscribe = store.subscribe(({ auth }, before) => {
    if (auth !== before.auth && !isFollowing) storeAuth(keyFor(auth), auth)
  })
  const stopListening = onAuthStored((key, auth) => {
    const now = store.getState().auth
    if (auth !== now && auth.type === now.type && key === keyFor(now)) store.setState({ auth })
  })
  return {
    /** The document may ask for another sign-in now; what was entered stays. */
    sync() {
      const { auth } = store.getState()
      if (auth.type !== 'none' && !lacksCredentials(auth)) return
      const next = openingAuth(target(), found())
      if (sameValue(next, auth)) return
      isFollowing = true
      store.setState({ auth: next })
      isFollowing = false
    },
    move(next: SessionTarget) {
      const own = readStoredAuth(authKeyOf(target()))
      if (own) storeAuth(authKeyOf(next), own)
    },
    end() {
      unsubscribe()
      stopListening()
    },
  }
}
