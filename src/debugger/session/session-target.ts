import type { EndpointLocation } from '../../openapi/move-operation'

/** What a session debugs: an operation of a document, or a quick request. */
export type SessionTarget = { documentId: string } & (EndpointLocation | { scratchId: string })

export const sessionKeyOf = (target: SessionTarget): string =>
  'scratchId' in target
    ? `scratch:${target.scratchId}`
    : `${target.documentId}::${target.path}::${target.method.toLowerCase()}`

/** The key of its authentication in local storage. */
export const authKeyOf = (target: SessionTarget): string =>
  'scratchId' in target
    ? `scratch:${sessionKeyOf(target)}`
    : `${target.documentId}:${target.path}:${target.method.toLowerCase()}`
