import { recordKey } from '../../documents/records/record-store'
import { operationAuthKey } from '../../documents/requests/auth-storage'
import type { EndpointLocation } from '../../openapi/move-operation'

/** What a session debugs: an operation of a document, or a quick request. */
export type SessionTarget = { documentId: string } & (EndpointLocation | { scratchId: string })

export const sessionKeyOf = (target: SessionTarget): string =>
  'scratchId' in target
    ? `scratch:${target.scratchId}`
    : `${target.documentId}::${target.path}::${target.method.toLowerCase()}`

export const isQuickSession = (key: string): boolean => key.startsWith('scratch:')

/** What its document knows it by. */
const nameOf = (target: SessionTarget): string =>
  'scratchId' in target ? `scratch:${target.scratchId}` : `${target.path}:${target.method.toLowerCase()}`

/** Where its authentication is kept. */
export const authKeyOf = (target: SessionTarget): string =>
  'scratchId' in target
    ? recordKey(target.documentId, 'auth', nameOf(target))
    : operationAuthKey(target.documentId, target)

/** Where its edits are kept. */
export const journalKeyOf = (target: SessionTarget): string =>
  recordKey(target.documentId, 'edited', nameOf(target))
