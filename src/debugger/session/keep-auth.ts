import { onAuthStored, readStoredAuth, signInKeyOf, storeAuth } from '../../documents/requests/auth-storage'
import { sameValue } from '../../openapi/text/same-value'
import type { AuthConfig } from '../../request/model/auth/auth-config'
import { withAuthKind } from '../../request/model/auth/capability-table'
import { documentedAuth, lacksCredentials } from '../../request/model/auth/documented-auth'
import type { ParsedOperation } from '../../request/model/sending/parsed-operation'
import type { DebugSessionStore } from './debug-session-store'
import { authKeyOf, type SessionTarget } from './session-target'

const describedAuth = (target: SessionTarget, { doc, op }: ParsedOperation) =>
  'scratchId' in target ? undefined : documentedAuth(doc, op)

/** Its own sign-in, or the one that its document asks for, with what was entered for another of its requests. */
export function openingAuth(target: SessionTarget, found: ParsedOperation): AuthConfig {
  const own = readStoredAuth(authKeyOf(target))
  return own && own.scheme === undefined ? own : signInOfDocument(target, found, own)
}

/** What its user left for another kind of sign-in stays with the request. */
function signInOfDocument(
  target: SessionTarget,
  found: ParsedOperation,
  { others }: Pick<AuthConfig, 'others'> = {},
): AuthConfig {
  const { scheme, auth } = describedAuth(target, found) ?? { auth: { type: 'none' } }
  const shared = scheme === undefined ? undefined : readStoredAuth(signInKeyOf(target.documentId, scheme))
  return { ...(shared ?? auth), ...(scheme !== undefined && { scheme }), ...(others && { others }) }
}

/** How a saved request signs in: as its document says, unless it has something else to show. */
export function namedAuth(target: SessionTarget, found: ParsedOperation, auth: AuthConfig): AuthConfig {
  const documented = signInOfDocument(target, found)
  const { scheme, ...shared } = documented
  const isDocumented = scheme !== undefined && shared.type === auth.type
  return isDocumented && (lacksCredentials(auth) || sameValue(auth, shared)) ? documented : auth
}

/** Keeps how a request signs in: what it shares with others where those find it. */
export function storeSignIn(target: SessionTarget, auth: AuthConfig): void {
  const { scheme, others, ...rest } = auth
  const key = authKeyOf(target)
  const own = readStoredAuth(key)
  if (scheme === undefined) storeAuth(key, auth)
  else {
    const isKnown = own ? own.scheme === scheme && own.others === others : !others
    if (!isKnown) storeAuth(key, { type: auth.type, scheme, ...(others && { others }) })
    storeAuth(signInKeyOf(target.documentId, scheme), others ? { ...rest, scheme } : auth)
  }
}

/**
 * Credentials are entered once for a document: all its requests that sign in as it says share them. One for which
 * somebody has chosen a sign-in has its own, until it follows the document again.
 */
export function keepAuth(
  store: DebugSessionStore,
  target: () => SessionTarget,
  found: () => ParsedOperation,
) {
  /** What comes from there needs not be kept, and what goes there not be heard. */
  let isPassing = false
  const pass = (work: () => void) => {
    if (isPassing) return
    isPassing = true
    work()
    isPassing = false
  }
  const unsubscribe = store.subscribe(({ auth }, before) => {
    if (auth !== before.auth) pass(() => storeSignIn(target(), auth))
  })
  const stopListening = onAuthStored((key, shared) => {
    const { scheme, others } = store.getState().auth
    if (scheme === undefined || key !== signInKeyOf(target().documentId, scheme)) return
    // The same object where it can be: it tells what has changed.
    const isWhole = shared.scheme === scheme && !others
    pass(() => store.setState({ auth: isWhole ? shared : { ...shared, scheme, ...(others && { others }) } }))
  })
  return {
    /** The document may ask for another sign-in now; what was entered stays. */
    sync() {
      const { auth } = store.getState()
      if (auth.type !== 'none' && !lacksCredentials(auth)) return
      const next = openingAuth(target(), found())
      if (sameValue(next, auth)) return
      pass(() => store.setState({ auth: next }))
    },
    /** As its document says again. */
    follow() {
      const { auth } = store.getState()
      const { others } = withAuthKind(auth, 'none')
      store.setState({ auth: signInOfDocument(target(), found(), { others }) })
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
