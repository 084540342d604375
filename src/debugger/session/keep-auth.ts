import { onAuthStored, readStoredAuth, signInKeyOf, storeAuth } from '../../documents/requests/auth-storage'
import { sameValue } from '../../openapi/text/same-value'
import type { AuthConfig } from '../../request/model/auth/auth-config'
import { withAuthKind } from '../../request/model/auth/capability-table'
import {
  type DocumentedAuth,
  documentedAuth,
  lacksCredentials,
} from '../../request/model/auth/documented-auth'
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
  const { scheme, auth }: Partial<DocumentedAuth> = describedAuth(target, found) ?? {}
  if (scheme === undefined || !auth) return { type: 'none', ...(others && { others }) }
  const shared = (name: string) => readStoredAuth(signInKeyOf(target.documentId, name))
  const keys = Object.entries(auth.keys ?? {}).map(([name, key]) => [name, shared(name) ?? key])
  return {
    ...(shared(scheme) ?? auth),
    scheme,
    ...(keys.length > 0 && { keys: Object.fromEntries(keys) }),
    ...(others && { others }),
  }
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
  const { scheme, others, keys = {}, ...rest } = auth
  const key = authKeyOf(target)
  const own = readStoredAuth(key)
  if (scheme === undefined) storeAuth(key, auth)
  else {
    const isKnown = own ? own.scheme === scheme && own.others === others : !others
    if (!isKnown) storeAuth(key, { type: auth.type, scheme, ...(others && { others }) })
    storeAuth(signInKeyOf(target.documentId, scheme), others || auth.keys ? { ...rest, scheme } : auth)
    for (const [name, entered] of Object.entries(keys)) {
      const place = signInKeyOf(target.documentId, name)
      if (readStoredAuth(place) || !lacksCredentials(entered)) storeAuth(place, entered)
    }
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
    try {
      work()
    } finally {
      isPassing = false
    }
  }
  const unsubscribe = store.subscribe(({ auth }, before) => {
    if (auth !== before.auth) pass(() => storeSignIn(target(), auth))
  })
  const stopListening = onAuthStored((key, shared) => {
    const { auth } = store.getState()
    const { scheme, others, keys } = auth
    if (scheme === undefined) return
    const isOf = (name: string) => key === signInKeyOf(target().documentId, name)
    const beside = Object.keys(keys ?? {}).find(isOf)
    if (beside !== undefined) {
      pass(() => store.setState({ auth: { ...auth, keys: { ...keys, [beside]: shared } } }))
    } else if (isOf(scheme)) {
      // The same object where it can be: it tells what has changed.
      const isWhole = shared.scheme === scheme && !others && !keys
      const own = { ...(others && { others }), ...(keys && { keys }) }
      pass(() => store.setState({ auth: isWhole ? shared : { ...shared, scheme, ...own } }))
    }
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
