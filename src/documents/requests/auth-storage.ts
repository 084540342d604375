import { reportPersistenceError } from '../../platform/persistence-error'
import { keepsSecrets } from '../../platform/secrets-of-page'
import type { AuthConfig } from '../../request/model/auth/auth-config'
import { secretsOfAuth } from '../../request/model/auth/secrets-of-auth'
import { sanitizeStoredAuth } from '../../request/model/auth/stored-auth'

const prefix = 'korrindal.auth:'

/** With their secrets, as long as the page lives: a request that is closed and opened again still knows its token. */
const inMemory = new Map<string, AuthConfig>()

/**
 * Nothing when none was ever stored.
 *
 * @param key the request: "<document>:<path>:<method>", or "scratch:" and the session key of a quick request; or all of
 * a document that sign in alike: "<document>:sign-in:<scheme>"
 */
export function readStoredAuth(key: string): AuthConfig | undefined {
  const known = inMemory.get(key)
  if (known) return known
  try {
    const stored = localStorage.getItem(prefix + key)
    return stored === null ? undefined : sanitizeStoredAuth(JSON.parse(stored))
  } catch {
    return undefined
  }
}

/** The same for all requests of a document that sign in alike, until one of them goes its own way. */
export const signInKeyOf = (documentId: string, scheme: string): string => `${documentId}:sign-in:${scheme}`

const listeners = new Set<(key: string, auth: AuthConfig) => void>()

/** Tells of everything that is stored from now on. Answers how to stop. */
export function onAuthStored(listener: (key: string, auth: AuthConfig) => void): () => void {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}

/** What is written holds no secrets. */
export function storeAuth(key: string, auth: AuthConfig): void {
  if (inMemory.get(key) === auth) return
  inMemory.set(key, auth)
  for (const listener of listeners) listener(key, auth)
  try {
    localStorage.setItem(prefix + key, JSON.stringify(sanitizeStoredAuth(auth)))
  } catch {
    reportPersistenceError()
  }
}

/** What was entered to sign in, `{{names}}` of variables included. */
export const secretsOfSignIns = (): string[] => [...inMemory.values()].flatMap(secretsOfAuth)
keepsSecrets(secretsOfSignIns)

/** Earlier versions may have left more than may lie here. */
function cleanStoredAuth(): void {
  for (const key of Object.keys(localStorage)) {
    if (!key.startsWith(prefix)) continue
    try {
      localStorage.setItem(key, JSON.stringify(sanitizeStoredAuth(JSON.parse(localStorage.getItem(key)!))))
    } catch {
      localStorage.removeItem(key)
    }
  }
}

try {
  cleanStoredAuth()
} catch {
  // A page without storage has nothing to clean.
}
