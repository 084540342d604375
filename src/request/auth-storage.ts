import { reportPersistenceError } from '../platform/persistence-error'
import type { AuthConfig } from './model/auth/auth-config'
import { sanitizeStoredAuth } from './model/auth/stored-auth'

const prefix = 'korrindal.auth:'

/** @param key the request: "<document>:<path>:<method>", or "scratch:" and the session key of a quick request */
export function readStoredAuth(key: string): AuthConfig {
  try {
    return sanitizeStoredAuth(JSON.parse(localStorage.getItem(prefix + key) ?? 'null'))
  } catch {
    return { type: 'none' }
  }
}

/** Secrets stay in memory: what is written holds none. */
export function storeAuth(key: string, auth: AuthConfig): void {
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
