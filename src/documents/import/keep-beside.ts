import { newId } from '../../base/id'
import { textOf } from '../../base/record'
import type { OpenApiDocument } from '../../openapi/document'
import type { KeptBeside } from '../../openapi/import/convert-source'
import { groupBy } from '../../openapi/import/group-by'
import type { KeptRequest } from '../../openapi/import/kept-request'
import { findOperation } from '../../openapi/operations-of'
import { sameValue } from '../../openapi/text/same-value'
import { documentedAuth } from '../../request/model/auth/documented-auth'
import { operationRequest } from '../../request/model/operation-request'
import { fromSource, withPasted } from '../../request/model/pasted-request'
import { isAbsoluteUrl } from '../../request/model/request-url'
import { debugRequestKey, type SavedDebugRequest } from '../../request/model/saved-debug-request'
import { serverOf } from '../../request/model/sending/request-server'
import { serverRows } from '../../request/model/server-rows'
import { homeOfDocument } from '../../request/model/variables'
import { operationAuthKey, readStoredAuth, signInKeyOf, storeAuth } from '../requests/auth-storage'
import { writeDebugDraft } from '../requests/debug-drafts'
import { keepNamedRequests, type NamedRequest } from '../requests/named-requests'
import { useVariablesStore } from '../variables/variables-store'

/** Gives the requests of a new document what they had before, as if its user had entered it here. */
export function keepBeside(
  documentId: string,
  document: OpenApiDocument,
  { requests, variables }: KeptBeside,
): void {
  const serverId = homeOfDocument(documentId)
  useVariablesStore.setState((state) => ({
    variables: [
      ...state.variables,
      ...variables.map((variable) => ({
        ...variable,
        id: newId(),
        scope: 'collection' as const,
        enabled: true,
        serverId,
      })),
    ],
  }))
  for (const group of groupBy(requests, ({ path, method }) => `${method} ${path}`).values()) {
    const [place] = group as [KeptRequest]
    const named = group.map((request) => namedRequest(document, request))
    const [first] = named as [NamedRequest]
    writeDebugDraft(documentId, place.path, place.method, { [debugRequestKey]: first.request })
    keepSignIn(documentId, document, place, first)
    if (named.length > 1) keepNamedRequests(documentId, place, named)
  }
}

function namedRequest(document: OpenApiDocument, { path, method, label, source }: KeptRequest): NamedRequest {
  const { operation } = findOperation(document, { path, method })!
  const { url, parameters, body, bodyType } = operationRequest(document, { path, method })!
  const brought = fromSource(source)
  const { auth, requestMethod, ...fields } = withPasted({ parameters, values: {}, url }, brought, path)
  const [main] = serverRows(document.servers, 'doc-server-')
  // Elsewhere it is the request's own, which no environment moves.
  const isElsewhere = isAbsoluteUrl(brought.url) && !(main && serverOf(brought.url, [main]))
  const request: Partial<SavedDebugRequest> = {
    ...fields,
    method: requestMethod!,
    serverOverrideId: isElsewhere ? '' : null,
    scripts: source.scripts ?? { before: '', after: '' },
    documented: { summary: textOf(operation.summary), method, body, bodyType, parameters },
  }
  return { name: label, request, auth }
}

/** Those who sign in alike share what they sign in with. */
function keepSignIn(
  documentId: string,
  document: OpenApiDocument,
  place: KeptRequest,
  { auth = { type: 'none' } }: NamedRequest,
): void {
  const described = documentedAuth(document, findOperation(document, place)!.operation)
  if (described?.auth.type === auth.type) {
    const shared = signInKeyOf(documentId, described.scheme)
    const known = readStoredAuth(shared)
    if (!known) storeAuth(shared, auth)
    if (!known || sameValue(known, auth)) return
  }
  if (described || auth.type !== 'none') storeAuth(operationAuthKey(documentId, place), auth)
}
