import { i18n } from '../../locales/i18n'
import type { EndpointLocation } from '../../openapi/move-operation'
import { sameValue } from '../../openapi/text/same-value'
import type { AuthConfig } from '../../request/model/auth/auth-config'
import type { DebugDraft } from '../../request/model/debug-draft'
import { withMovedPath } from '../../request/model/request-url'
import { documentRecords } from '../records/document-records'
import { recordKey } from '../records/record-store'

/** One way to call an operation, as somebody has saved it under a name. It holds no typed credentials. */
export interface NamedRequest extends Pick<DebugDraft, 'request'> {
  name: string
  /** Absent where it signs in as its document says. */
  auth?: AuthConfig
}

const keyOf = (documentId: string, { path, method }: EndpointLocation): string =>
  recordKey(documentId, 'named', `${method.toUpperCase()} ${path}`)

const none: NamedRequest[] = []

/** In their order; the same list while nothing changes. */
export const readNamedRequests = (documentId: string, place: EndpointLocation): readonly NamedRequest[] =>
  (documentRecords.get(keyOf(documentId, place)) as NamedRequest[] | undefined) ?? none

/** Of a whole document, by "POST /orders". */
export const readRequestNames = (documentId: string): ReadonlyMap<string, string> =>
  new Map(
    Array.from(documentRecords.all(documentId, 'named'), ([place, requests]) => [
      place,
      (requests as NamedRequest[]).map(({ name }) => name).join('\n'),
    ]),
  )

export const keepNamedRequests = (
  documentId: string,
  place: EndpointLocation,
  requests: readonly NamedRequest[],
): void => documentRecords.keep(keyOf(documentId, place), requests.length > 0 ? requests : undefined)

documentRecords.takeLate('named', (documentId, place, late) => {
  const key = recordKey(documentId, 'named', place)
  const known = (documentRecords.get(key) as NamedRequest[] | undefined) ?? none
  const isTaken = ({ name }: NamedRequest) => known.some((other) => other.name === name)
  const others = (late as NamedRequest[]).filter((named) => !known.some((other) => sameValue(other, named)))
  const renamed = others.map((named) =>
    isTaken(named) ? { ...named, name: i18n.t('debug.copyOf', { name: named.name }) } : named,
  )
  documentRecords.keep(key, [...known, ...renamed])
})

/** An operation has moved, and they with it. */
export function moveNamedRequests(documentId: string, from: EndpointLocation, to: EndpointLocation): void {
  const kept = readNamedRequests(documentId, from)
  if (kept.length === 0 || keyOf(documentId, from) === keyOf(documentId, to)) return
  const moved = kept.map(({ request = {}, ...named }) => {
    const { url, method } = request
    const place = {
      url: url && withMovedPath(url, from.path, to.path),
      method: method && to.method.toUpperCase(),
    }
    return { ...named, request: { ...request, ...place } }
  })
  keepNamedRequests(documentId, to, moved)
  keepNamedRequests(documentId, from, [])
}
