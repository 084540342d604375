import { namesInBraces } from '../../base/names-in-braces'
import type { EndpointLocation } from '../../openapi/move-operation'
import { keepsSecrets } from '../../platform/secrets-of-page'
import type { AuthConfig } from '../../request/model/auth/auth-config'
import { secretsOfAuth } from '../../request/model/auth/secrets-of-auth'
import { authToKeep, sanitizeStoredAuth } from '../../request/model/auth/stored-auth'
import { besideRecords, documentRecords } from '../records/document-records'
import { recordKey } from '../records/record-store'

/** With their secrets, as long as the page lives: a request that is closed and opened again still knows its token. */
const inMemory = besideRecords<AuthConfig>('auth')

/** Nothing when none was ever stored. The key is that of one request, or of all that sign in alike. */
export function readStoredAuth(key: string): AuthConfig | undefined {
  const known = inMemory.get(key)
  if (known) return known
  const stored = documentRecords.get(key)
  return stored === undefined ? undefined : sanitizeStoredAuth(stored)
}

/** Of one operation alone. */
export const operationAuthKey = (documentId: string, { path, method }: EndpointLocation): string =>
  recordKey(documentId, 'auth', `${path}:${method.toLowerCase()}`)

/** The same for all requests of a document that sign in alike, until one of them goes its own way. */
export const signInKeyOf = (documentId: string, scheme: string): string =>
  recordKey(documentId, 'auth', `sign-in:${scheme}`)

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
  documentRecords.keep(key, authToKeep(auth))
}

/** What was entered to sign in, `{{names}}` of variables included. */
const secretsOfSignIns = (): string[] => [...inMemory.values()].flatMap(secretsOfAuth)
keepsSecrets(secretsOfSignIns)

/** Variables that sign-ins fill in are secret, whatever their names. */
export const namesSigningIn = (): Set<string> => new Set(secretsOfSignIns().flatMap(namesInBraces))
