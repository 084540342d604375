import { reportPersistenceError } from '../platform/persistence-error'
import type { AuthConfig } from './model/auth/auth-config'
import { sanitizeStoredAuth } from './model/auth/stored-auth'

const prefix = 'korrindal.auth:'

/** With their secrets, as long as the page lives: a request that is closed and opened again still knows its token. */
const inMemory = new Map<string, AuthConfig>()

/** @param key the request: "<document>:<path>:<method>", or "scratch:" and the session key of a quick request */
export function readStoredAuth(key: string): AuthConfig {
  const known = inMemory.get(key)
  if (known) return known
  try {
    return sanitizeStoredAuth(JSON.parse(localStorage.getItem(prefix + key) ?? 'null'))
  } catch {
    return { type: 'none' }
  }
}

/** What is written holds no secrets. */
export function storeAuth(key: string, auth: AuthConfig): void {
  inMemory.set(key, auth)
  try {
    localStorage.setItem(prefix + key, JSON.stringify(sanitizeStoredAuth(auth)))
  } catch {
    reportPersistenceError()
  }
}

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
